/*
 * Reads the canvas colours from hidden probe elements, so that the stylesheet decides them.
 */
import { probeColor } from '../../canvas/index.ts';

export interface RecordingPalette {
  recFill: string;
  recEdge: string;
  wave: string;
  punchFill: string;
  punchBar: string;
}

/** The colours of what is being recorded, from the hidden elements below `root`. */
export function recordingPalette(root: Element): RecordingPalette {
  const color = (name: string, fallback: string) => probeColor(root.querySelector(`.mu-rpb-${name}`), fallback);
  return {
    recFill: color('rec', 'rgba(255,45,85,.12)'),
    recEdge: color('rec-edge', '#ff2d55'),
    wave: color('wave', '#ff2d55'),
    punchFill: color('punch', 'rgba(255,45,85,.06)'),
    punchBar: color('punch-bar', '#ff2d55'),
  };
}

/**
 * Each name becomes a `mu-rpb-` element in the overlay and is looked up again in
 * `recordingPalette`; a name changed in one place must change in the other.
 */
export const RECORDING_PROBES: readonly string[] = ['rec', 'rec-edge', 'wave', 'punch', 'punch-bar'];
