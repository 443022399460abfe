/** Both filters of BS.1770 for one channel: a shelf for the head, and a high-pass for the ear. */
export class KWeighting {
  private readonly shelf: number[];
  private readonly highPass: number[];
  private readonly state = new Float64Array(4);

  constructor(sampleRate: number) {
    this.shelf = shelfFor(sampleRate);
    this.highPass = highPassFor(sampleRate);
  }

  next(input: number): number {
    const { state, shelf, highPass } = this;
    const shelved = shelf[0] * input + state[0];
    state[0] = shelf[1] * input - shelf[3] * shelved + state[1];
    state[1] = shelf[2] * input - shelf[4] * shelved;
    const passed = highPass[0] * shelved + state[2];
    state[2] = highPass[1] * shelved - highPass[3] * passed + state[3];
    state[3] = highPass[2] * shelved - highPass[4] * passed;
    return passed;
  }
}

/** The analogue prototypes behind the standard's table for 48 kHz, so that other rates sound the same. */
function shelfFor(sampleRate: number): number[] {
  const k = Math.tan((Math.PI * 1681.974450955533) / sampleRate);
  const q = 0.7071752369554196;
  const high = 10 ** (3.999843853973347 / 20);
  const band = high ** 0.4996667741545416;
  const a0 = 1 + k / q + k * k;
  return [
    (high + (band * k) / q + k * k) / a0,
    (2 * (k * k - high)) / a0,
    (high - (band * k) / q + k * k) / a0,
    (2 * (k * k - 1)) / a0,
    (1 - k / q + k * k) / a0,
  ];
}

function highPassFor(sampleRate: number): number[] {
  const k = Math.tan((Math.PI * 38.13547087602444) / sampleRate);
  const q = 0.5003270373238773;
  const a0 = 1 + k / q + k * k;
  return [1, -2, 1, (2 * (k * k - 1)) / a0, (1 - k / q + k * k) / a0];
}
