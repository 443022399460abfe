/** What some settings are for, beyond what the page can see for itself. They are hidden until it is there. */
export type Awaited = 'coding';

const there = new Set<Awaited>();

/** Called by the feature as it loads. */
export function announceFeature(feature: Awaited): void {
  there.add(feature);
}

export const hasFeature = (feature: Awaited): boolean => there.has(feature);
