import type { Base64 } from '@lumivane/ai/bots/wire';

export const base64: Base64 = {
  encode: ({ buffer, byteOffset, byteLength }) => Buffer.from(buffer, byteOffset, byteLength).toString('base64'),
  decode(text) {
    // Not Node's own kind of bytes, which turn into lists of numbers on their way to a window.
    const { buffer, byteOffset, length } = Buffer.from(text, 'base64');
    return new Uint8Array(buffer, byteOffset, length);
  },
};
