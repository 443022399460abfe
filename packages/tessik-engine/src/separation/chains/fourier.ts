/**
 * Computes discrete Fourier transforms by splitting a size into small radices, one step for each.
 * The constructor prepares the steps with their turning factors; a transform then runs them in
 * order, each reading one pair of arrays and writing the other, the caller's and a spare. Every
 * step also puts its results in place, so the last leaves them in natural order with no reordering
 * pass.
 */
const RADICES = [4, 2, 3, 5];

/**
 * 4 goes first, so 2 is left over at most once: 40 gives 4, 2, 5. A size of 1 gives no steps.
 */
function radicesOf(size: number): number[] {
  const found: number[] = [];
  let rest = size;
  for (const radix of RADICES)
    while (rest % radix === 0) {
      found.push(radix);
      rest /= radix;
    }
  if (rest !== 1) throw new RangeError(`${size} has other factors than 2, 3 and 5`);
  return found;
}

/**
 * Radix × stride × groups is the whole size in every step. For 12 the steps are radix 4 with
 * stride 1 and 3 groups, then radix 3 with stride 4 and 1 group.
 */
interface Step {
  radix: number;
  /** How many results of the steps before stand side by side. */
  stride: number;
  groups: number;
  /** Cosine and sine for each group and each further place in it. */
  turns: Float64Array;
}

/** Fourier transform of sizes that are made of the factors 2, 3 and 5, as trained networks have them. */
export class MixedFourier {
  readonly size: number;
  private readonly steps: Step[] = [];
  private readonly spare: [Float64Array, Float64Array];
  private readonly roots = new Map<number, [cosines: Float64Array, sines: Float64Array]>();

  constructor(size: number) {
    this.size = size;
    this.spare = [new Float64Array(size), new Float64Array(size)];
    let length = size;
    let stride = 1;
    for (const radix of radicesOf(size)) {
      const groups = length / radix;
      const turns = new Float64Array(groups * radix * 2);
      for (let group = 0; group < groups; group++)
        for (let place = 0; place < radix; place++) {
          // Here length is what the earlier steps left to split. The last step has one group, so
          // its angles are all zero and turn nothing.
          const angle = (-2 * Math.PI * group * place) / length;
          turns[(group * radix + place) * 2] = Math.cos(angle);
          turns[(group * radix + place) * 2 + 1] = Math.sin(angle);
        }
      this.steps.push({ radix, stride, groups, turns });
      const angles = Array.from({ length: radix }, (_, index) => (-2 * Math.PI * index) / radix);
      this.roots.set(radix, [Float64Array.from(angles, Math.cos), Float64Array.from(angles, Math.sin)]);
      length = groups;
      stride *= radix;
    }
  }

  /** In place. */
  forward(re: Float64Array, im: Float64Array): void {
    let from: [Float64Array, Float64Array] = [re, im];
    let to = this.spare;
    for (const step of this.steps) {
      if (step.radix === 4) fourfold(step, from, to);
      else this.anyfold(step, from, to);
      [from, to] = [to, from];
    }
    // After an even number of steps the results are already in the caller's arrays; after an odd
    // number, as for size 5, they lie in the spare and must be copied.
    if (from[0] === re) return;
    re.set(from[0]);
    im.set(from[1]);
  }

  /** Without the division by the size. */
  inverse(re: Float64Array, im: Float64Array): void {
    // Swapping the real and imaginary parts on the way in and out reverses the direction of the
    // turn. After forward and inverse each value is size times what it was.
    this.forward(im, re);
  }

  private anyfold(
    { radix, stride, groups, turns }: Step,
    [re, im]: [Float64Array, Float64Array],
    [toRe, toIm]: [Float64Array, Float64Array],
  ): void {
    const [cosines, sines] = this.roots.get(radix)!;
    const apart = stride * groups;
    for (let group = 0; group < groups; group++)
      for (let place = 0; place < radix; place++) {
        const c = turns[(group * radix + place) * 2];
        const s = turns[(group * radix + place) * 2 + 1];
        for (let q = 0; q < stride; q++) {
          let x = 0;
          let y = 0;
          for (let one = 0; one < radix; one++) {
            const at = q + stride * group + apart * one;
            // Roots repeat after a full circle: with radix 5, 3 × 4 = 12 uses root 2.
            const root = (one * place) % radix;
            x += re[at] * cosines[root] - im[at] * sines[root];
            y += re[at] * sines[root] + im[at] * cosines[root];
          }
          // Inputs lie far apart, results close together. In the first step for size 6, group 1
          // reads 1 and 4 and writes 2 and 3, so source and target can't be the same arrays.
          const at = q + stride * (radix * group + place);
          toRe[at] = x * c - y * s;
          toIm[at] = x * s + y * c;
        }
      }
  }
}

function fourfold(
  { stride, groups, turns }: Step,
  [re, im]: [Float64Array, Float64Array],
  [toRe, toIm]: [Float64Array, Float64Array],
): void {
  const apart = stride * groups;
  for (let group = 0; group < groups; group++) {
    const turn = group * 8;
    // Four pairs belong to a group; the first is skipped, since place 0 is never turned.
    const [c1, s1, c2, s2, c3, s3] = turns.subarray(turn + 2, turn + 8);
    for (let q = 0; q < stride; q++) {
      const a = q + stride * group;
      const b = a + apart;
      const c = b + apart;
      const d = c + apart;
      const sumRe = re[a] + re[c];
      const sumIm = im[a] + im[c];
      const gapRe = re[a] - re[c];
      const gapIm = im[a] - im[c];
      const otherRe = re[b] + re[d];
      const otherIm = im[b] + im[d];
      // The gap between the other two, turned by a quarter.
      const crossRe = im[b] - im[d];
      // This is multiplication by -i: a gap of 1 + 0i becomes 0 - 1i. That is why the order of b
      // and d differs between the two parts.
      const crossIm = re[d] - re[b];
      const at = q + stride * 4 * group;
      toRe[at] = sumRe + otherRe;
      toIm[at] = sumIm + otherIm;
      let x = gapRe + crossRe;
      let y = gapIm + crossIm;
      toRe[at + stride] = x * c1 - y * s1;
      toIm[at + stride] = x * s1 + y * c1;
      x = sumRe - otherRe;
      y = sumIm - otherIm;
      toRe[at + 2 * stride] = x * c2 - y * s2;
      toIm[at + 2 * stride] = x * s2 + y * c2;
      // The third place takes the quarter turn the other way, so the cross is subtracted.
      x = gapRe - crossRe;
      y = gapIm - crossIm;
      toRe[at + 3 * stride] = x * c3 - y * s3;
      toIm[at + 3 * stride] = x * s3 + y * c3;
    }
  }
}
