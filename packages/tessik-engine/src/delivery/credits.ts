import type { Tables } from '@lumivane/core/music';

/** Folders of the project with what was made in it. */
const OWN = /^(recordings|bounces)\//;

/** The recordings that came from elsewhere. Nobody but the user knows whether they may be released. */
export function creditsOf({ audioClips }: Tables) {
  const found = new Map(Object.values(audioClips).map(({ source, trackId }) => [source.path, trackId]));
  const samples = [...found]
    .filter(([path]) => !OWN.test(path))
    .map(([path, trackId]) => ({ path, trackId, origin: { license: '' } }));
  return { refs: [], samples: { samples, needsReview: samples.length } };
}
