/*
 * Runs the Discord presence alongside the host: tells it when rendering starts or ends, and stops
 * it on quitting, which clears a status still shown.
 */
import type { HostServices } from '../host-services.ts'
import { DiscordPresence } from './discord-presence.ts'

/** Off unless the application's id at Discord is set. */
export function startDiscordPresence({ session, log, onQuit }: HostServices): void {
  const presence = new DiscordPresence({
    clientId: process.env['QUORVEL_DISCORD_CLIENT_ID'] ?? '',
    onLog: (message) => void log.append(`Discord: ${message}`),
  })
  session.renderingListeners.add((isRendering) => presence.setRendering(isRendering))
  onQuit(() => presence.stop())
  presence.start()
}
