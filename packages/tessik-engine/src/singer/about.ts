import type { VocalCapabilities } from './capabilities.ts';

/** What a voice's author allows, as far as it is one of the common licences. */
export interface VoiceLicense {
  label: string;
  url: string;
  restrictions: ('non-commercial' | 'share-alike')[];
  /** Whoever uses the voice names its author. */
  needsAttribution: boolean;
}

/** What a voice tells of itself and its author. */
export interface VoiceAbout {
  path: string;
  name: string;
  author?: string;
  /** What the author allows and asks for. */
  terms?: string;
  /** A file in the folder. */
  picture?: string;
  /** A secure web address. */
  homepage?: string;
}

/** What is known of a singer, be it one of recordings or of trained networks. */
export interface VoiceDescription extends VoiceAbout {
  type: 'utau' | 'diffsinger';
  /** Empty for one whose names nobody can read. */
  languages: string[];
  /** Of one with several voices, the usual one first. */
  speakers: { name: string; label: string; isDefault?: true }[];
  capabilities: VocalCapabilities;
  license?: VoiceLicense;
  /** Of all its files. */
  bytes: number;
}
