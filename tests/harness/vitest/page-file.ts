import { afterAll, vi } from 'vitest';

// Pages have these, and the simulated one lacks them.
const streams = process.getBuiltinModule('node:stream/web');
const { ReadableStream, WritableStream, TransformStream, TextDecoderStream, TextEncoderStream } = streams;
Object.assign(globalThis, { ReadableStream, WritableStream, TransformStream, TextDecoderStream, TextEncoderStream });

// What is still being loaded would otherwise arrive when the page is gone.
afterAll(() => vi.dynamicImportSettled());
