const FRAMES = 512;

/** A short sweep that is found again in whatever a microphone hears. */
export function testTone(sampleRate: number): Float32Array {
  let angle = 0;
  return Float32Array.from({ length: FRAMES }, (_, i) => {
    angle += (2 * Math.PI * (600 + (3000 * i) / FRAMES)) / sampleRate;
    return 0.6 * Math.sin(angle) * Math.sin((Math.PI * i) / FRAMES) ** 2;
  });
}

/** Where the tone begins within a stretch of sound, if it is there at all. */
export function findTestTone(samples: Float32Array, sampleRate: number): number | undefined {
  const tone = testTone(sampleRate);
  const power = tone.reduce((sum, value) => sum + value * value, 0);
  let best = 0;
  let place = 0;
  for (let start = 0; start + tone.length <= samples.length; start++) {
    let product = 0;
    let energy = 1e-9;
    for (let i = 0; i < tone.length; i++) {
      product += samples[start + i] * tone[i];
      energy += samples[start + i] ** 2;
    }
    const likeness = Math.abs(product) / Math.sqrt(energy * power);
    if (likeness <= best || energy < 1e-5) continue;
    best = likeness;
    place = start;
  }
  return best > 0.5 ? place : undefined;
}
