// Builds page and host into the folder that is named. A process of its own gives back the memory that this takes.
import path from 'node:path'
import { createBuilder } from 'vite'

const outDir = (name) => ({ build: { outDir: path.join(process.argv[2], name), emptyOutDir: true } })
const builder = await createBuilder({
  logLevel: 'warn',
  environments: { client: outDir('page'), host: outDir('host') },
})
await builder.buildApp()
