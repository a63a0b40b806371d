// Stands in for the program that shows dialogs: notes its arguments, and gives the answer that was laid out for it.
import { appendFileSync, existsSync, readFileSync, rmSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'

const inFolder = (name) => path.join(process.env.BENCH_FOLDER, name)
const args = process.argv.slice(2)
appendFileSync(inFolder('dialogs'), `${JSON.stringify(args)}\n`)
while (existsSync(inFolder('dialog-hold'))) await wait(20)

const answer = inFolder(`answer${args[0]}`)
if (!existsSync(answer)) process.exit(1)
process.stdout.write(readFileSync(answer))
rmSync(answer)
