export {
  canShape,
  canSingAs,
  capsFromListing,
  knownCapabilities,
  useVocalCapabilities,
  type VocalCapabilities,
  vocalCapabilities,
} from './capabilities.ts';
export { ampInsertLabel } from './insert-labels.ts';
export { isRapTrack } from './rap-track.ts';
