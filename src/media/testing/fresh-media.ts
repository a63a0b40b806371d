import { afterAll } from 'vitest'
import { forgetMediaInMemory } from '../asset-store/asset-media.ts'

// Runs with each test file of a browser: the next file on this page may use the same asset ids.
afterAll(forgetMediaInMemory)
