export interface RelationsInput {
  sizes: ReadonlyMap<string, { w: number; h: number }>;
  keys: readonly string[];
  edges: readonly { a: string; b: string; dir?: string; ghost?: boolean }[];
  /** Relation cards with the cards that they join. */
  bundles: readonly { id: string; ends: readonly string[]; w: number; h: number }[];
}

const UNIT = 8;
const inUnits = ({ w, h }: { w: number; h: number }): string => `${Math.round(w / UNIT)}x${Math.round(h / UNIT)}`;

function keyOf({ sizes, keys, edges, bundles }: RelationsInput): string {
  return [
    keys.map((key) => `${key}:${inUnits(sizes.get(key) ?? { w: 0, h: 0 })}`),
    edges.map(({ a, b, dir = '', ghost }) => `${a}>${b}${dir}${ghost ? 'g' : ''}`),
    bundles.map((bundle) => `${bundle.id}:${bundle.ends.join('+')}:${inUnits(bundle)}`),
  ]
    .map((list) => list.join(','))
    .join('|');
}

/** Makes a layout pass repeat its last result until something in its input changes by more than a few pixels. */
export function cachedLayout<Layout>(layout: (input: RelationsInput) => Layout): (input: RelationsInput) => Layout {
  let last: { key: string; result: Layout } | undefined;
  return (input) => {
    const key = keyOf(input);
    if (last?.key !== key) last = { key, result: layout(input) };
    return last.result;
  };
}
