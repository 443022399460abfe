/*
 * Picks a small decorative icon for an instrument family from a fixed table, with a music note for
 * a family that the table lacks.
 */
import {
  AudioWaveform,
  Bell,
  Drum,
  Guitar,
  KeyboardMusic,
  type LucideIcon,
  MicVocal,
  Music,
  Piano,
  Speaker,
  Wind,
} from 'lucide-react';

const ICONS: Record<string, LucideIcon> = {
  piano: Piano,
  'electric-piano': KeyboardMusic,
  organ: KeyboardMusic,
  guitar: Guitar,
  bass: Guitar,
  drums: Drum,
  percussion: Drum,
  mallets: Bell,
  'pitched-percussion': Bell,
  amp: Speaker,
  vocal: MicVocal,
  ...Object.fromEntries(['brass', 'woodwind', 'reed', 'pipe'].map((family) => [family, Wind])),
  ...Object.fromEntries(['synth', 'lead', 'pad', 'texture'].map((family) => [family, AudioWaveform])),
};

export function FamilyIcon({ family }: { family: string }) {
  // The own-property check keeps a family named 'constructor' or 'toString' from finding a member
  // that plain objects inherit.
  const Icon = Object.hasOwn(ICONS, family) ? ICONS[family] : Music;
  return <Icon size={15} strokeWidth={1.7} aria-hidden />;
}
