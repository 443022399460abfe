export {
  canShape,
  canSingAs,
  capsFromListing,
  knownCapabilities,
  useVocalCapabilities,
  vocalCapabilities,
} from './capabilities.ts';
export { ampInsertLabel } from './insert-labels.ts';
export { isRapTrack } from './rap-track.ts';
export { VoicebankButton, voicebankMenu } from './VoicebankButton.tsx';
export { VoicebankSection } from './VoicebankSection.tsx';
export { rangeText, readVocalRange, type VocalAsset, type VocalRange, vocalAssetsOf } from './vocal-assets.ts';
export { useVoicebankList } from './voicebanks.ts';
