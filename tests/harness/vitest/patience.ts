/*
 * Gives `vi.waitFor` and `vi.waitUntil` `WAIT_MS` when a call passes no options.
 */
import { vi } from 'vitest';
import { WAIT_MS } from './wait-ms.ts';

const { waitFor, waitUntil } = vi;
vi.waitFor = (callback, options = WAIT_MS) => waitFor(callback, options);
vi.waitUntil = (callback, options = WAIT_MS) => waitUntil(callback, options);
