/** 0.2 seconds of silence, as a WAV file. */
export function silentWav(): Uint8Array<ArrayBuffer> {
  // 1600 samples at 8000 per second last 0.2 seconds; at two bytes each they fill 3200 bytes
  // behind the 44-byte header.
  const [samples, rate] = [1600, 8000];
  const view = new DataView(new ArrayBuffer(44 + samples * 2));
  const text = (at: number, letters: string) =>
    [...letters].forEach((letter, i) => {
      view.setUint8(at + i, letter.charCodeAt(0));
    });
  text(0, 'RIFF');
  // Counts the bytes after this field: 36 + 3200 = 3236. WAV numbers are little-endian, hence the
  // true.
  view.setUint32(4, 36 + samples * 2, true);
  text(8, 'WAVEfmt ');
  view.setUint32(16, 16, true);
  view.setUint16(20, 1, true);
  view.setUint16(22, 1, true);
  view.setUint32(24, rate, true);
  view.setUint32(28, rate * 2, true);
  view.setUint16(32, 2, true);
  view.setUint16(34, 16, true);
  text(36, 'data');
  view.setUint32(40, samples * 2, true);
  // The samples are never written, since a new buffer is filled with zeros.
  return new Uint8Array(view.buffer);
}
