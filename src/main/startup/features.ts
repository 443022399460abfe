export interface Feature<Name extends string = string> {
  name: Name;
  /** Loads the feature's entry and gives what installs its handlers. */
  load: () => Promise<() => unknown>;
}

/** Loads the features, and gives what registers them in their order. One that fails is reported and left out. */
export async function loadFeatures(
  features: readonly Feature[],
  report: (name: string, error: unknown) => void,
): Promise<() => void> {
  const loaded = await Promise.all(features.map(({ name, load }) => load().catch((error) => report(name, error))));
  return () => {
    for (const [place, { name }] of features.entries())
      Promise.try(() => loaded[place]?.()).catch((error) => report(name, error));
  };
}
