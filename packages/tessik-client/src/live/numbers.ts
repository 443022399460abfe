/** Copied, since the bytes of a message may begin where larger numbers must not. */
const aligned = (bytes: Uint8Array): ArrayBuffer => new Uint8Array(bytes).buffer;

export const int16 = (bytes: Uint8Array): Int16Array => new Int16Array(aligned(bytes), 0, bytes.length >> 1);
export const float32 = (bytes: Uint8Array): Float32Array => new Float32Array(aligned(bytes), 0, bytes.length >> 2);
