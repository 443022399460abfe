import { sha256 } from '@noble/hashes/sha2.js';

// Browsers keep parts of their interface from pages that came over plain HTTP, as from an address in the local network.

/** Gives the interface those of them that it needs and that protect nothing. */
export function fillGaps(): void {
  const bytes = () => crypto.getRandomValues(new Uint8Array(16));
  crypto.randomUUID ??= () => {
    const hex = Array.from(bytes(), (byte, place) => {
      if (place === 6) return ((byte & 0x0f) | 0x40).toString(16).padStart(2, '0');
      return (place === 8 ? (byte & 0x3f) | 0x80 : byte).toString(16).padStart(2, '0');
    }).join('');
    return `${hex.slice(0, 8)}-${hex.slice(8, 12)}-${hex.slice(12, 16)}-${hex.slice(16, 20)}-${hex.slice(20)}`;
  };
  if (crypto.subtle) return;
  const digest = async (algorithm: string, data: ArrayBuffer | Uint8Array): Promise<ArrayBuffer> => {
    if (algorithm !== 'SHA-256') throw new Error(`${algorithm} is not there over plain HTTP.`);
    return sha256(data instanceof ArrayBuffer ? new Uint8Array(data) : data).buffer as ArrayBuffer;
  };
  Object.defineProperty(crypto, 'subtle', { value: { digest } });
}
