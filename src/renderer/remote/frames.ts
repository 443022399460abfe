/*
 * Turns a frame into one string for the socket, its bytes as base64, and reads base64 back.
 */
import { framePieces } from '@lumivane/core/remote';

function base64Of(bytes: Uint8Array): string {
  let text = '';
  // Each byte becomes an argument, whose number engines limit, so 70,000 bytes take three rounds.
  for (let start = 0; start < bytes.length; start += 0x8000)
    text += String.fromCharCode(...bytes.subarray(start, start + 0x8000));
  return btoa(text);
}

/** Older browsers lack the fast way. */
export const bytesOf = (base64: string): Uint8Array =>
  'fromBase64' in Uint8Array
    ? (Uint8Array as unknown as { fromBase64(text: string): Uint8Array }).fromBase64(base64)
    : Uint8Array.from(atob(base64), (char) => char.charCodeAt(0));

const mark = `bytes ${Math.random()} ${Math.random()}`;

export const encode = (frame: unknown): string =>
  framePieces(frame, mark, undefined)
    .map((piece) => (typeof piece === 'string' ? piece : base64Of(piece)))
    .join('');
