/** The zeroth modified Bessel function. */
function bessel(x: number): number {
  let sum = 1;
  let term = 1;
  for (let k = 1; term > sum * 1e-12; k++) {
    term *= (x / (2 * k)) ** 2;
    sum += term;
  }
  return sum;
}

/** The Kaiser window of so many taps, at a distance from its middle. */
export function kaiser(distance: number, taps: number, beta: number): number {
  const edge = Math.min(Math.abs(distance / (taps / 2)), 1);
  return bessel(beta * Math.sqrt(1 - edge * edge)) / bessel(beta);
}
