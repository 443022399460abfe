// What every JavaScript host offers; the page's and Node's own types replace these there.
declare class TextDecoder {
  /**
   * Without `fatal`, malformed bytes become U+FFFD instead of throwing. A leading byte order mark
   * is dropped unless `ignoreBOM` is true.
   */
  constructor(label?: string, options?: { fatal?: boolean; ignoreBOM?: boolean });
  readonly encoding: string;
  /**
   * With `stream: true` an incomplete multi-byte sequence waits for the next call; a last call
   * without it flushes what is left.
   */
  decode(input?: Uint8Array, options?: { stream?: boolean }): string;
}
declare class TextEncoder {
  encode(input?: string): Uint8Array<ArrayBuffer>;
}
declare function structuredClone<T>(value: T): T;
declare const console: {
  log(...args: unknown[]): void;
  warn(...args: unknown[]): void;
  error(...args: unknown[]): void;
};
declare const crypto: {
  subtle: {
    digest(algorithm: 'SHA-256', data: Uint8Array<ArrayBuffer>): Promise<ArrayBuffer>;
    importKey(
      format: 'raw',
      key: Uint8Array<ArrayBuffer>,
      algorithm: 'AES-GCM',
      extractable: false,
      uses: ('encrypt' | 'decrypt')[],
    ): Promise<CryptoKey>;
    encrypt(how: AesGcm, key: CryptoKey, data: Uint8Array<ArrayBuffer>): Promise<ArrayBuffer>;
    /**
     * Rejects when the authentication tag at the end of `data` does not match, so altered data
     * gives no plaintext.
     */
    decrypt(how: AesGcm, key: CryptoKey, data: Uint8Array<ArrayBuffer>): Promise<ArrayBuffer>;
  };
};
interface CryptoKey {
  readonly extractable: boolean;
}
interface AesGcm {
  name: 'AES-GCM';
  /**
   * Must differ for each encryption under one key, since AES-GCM loses its protection when one
   * repeats.
   */
  iv: Uint8Array<ArrayBuffer>;
}
