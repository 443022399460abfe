/** The places of the `k` highest scores that pass, highest first; of equal ones the earlier comes first. */
export function bestOf(
  scores: Float64Array,
  k: number,
  passes: (at: number) => boolean,
  above = Number.NEGATIVE_INFINITY,
): number[] {
  const best: number[] = [];
  if (!(k >= 1)) return best;
  let floor = above;
  for (let at = 0; at < scores.length; at++) {
    const score = scores[at]!;
    if (!(score > floor) || !passes(at)) continue;
    let place = best.length;
    while (place > 0 && scores[best[place - 1]!]! < score) place--;
    best.splice(place, 0, at);
    if (best.length > k) best.pop();
    if (best.length >= k) floor = scores[best.at(-1)!]!;
  }
  return best;
}
