const MOST_VECTORS = 100;
const LONGEST_WORDING = 300;

/** The other wordings of a query that are worth searching. */
export function otherWordings(query: string, alt: unknown): string[] {
  const wordings = (Array.isArray(alt) ? alt : []).map((text) =>
    String(text ?? '')
      .trim()
      .slice(0, LONGEST_WORDING),
  );
  return [...new Set(wordings)].filter((text) => text && text !== query.trim());
}

/** Keeps the vectors of the latest queries. */
export function rememberVector(cache: Map<string, Float32Array>, query: string, vector: Float32Array): void {
  cache.set(query, vector);
  if (cache.size > MOST_VECTORS) cache.delete(cache.keys().next().value!);
}
