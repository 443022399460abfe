/*
 * Draws the cue that is due at the given time over the player, or nothing when there is no track
 * or no text at that moment.
 */
import { cueTextAt } from '@lumivane/core/media';
import type { CSSProperties } from 'react';
import { SUBTITLE_FACES, trSubBox, trSubFace, trSubFont } from './look.ts';
import type { Track } from './tracks.ts';

interface SubtitleCaptionProps {
  track?: Track;
  time: number;
  /** Of the player, in pixels. */
  height?: number;
}

export function SubtitleCaption({ track, time, height }: SubtitleCaptionProps) {
  const [font, box, face] = [trSubFont.use(), trSubBox.use(), trSubFace.use()];
  const text = track && cueTextAt(track.cues, time);
  if (!text) return null;
  // The text is 4.5% of the player's height, held between 15 and 44 pixels before the user's
  // percentage applies: at height 400 and font 150 that is 18, then 27.0px. The width stops at
  // 100%, so a box of 120 gives 100%, not 103%.
  const style = height
    ? ({
        '--cap-fo': `${((Math.min(44, Math.max(15, height * 0.045)) * font) / 100).toFixed(1)}px`,
        '--cap-sp': (box / 100).toFixed(2),
        maxWidth: `${Math.round(Math.min(100, (86 * box) / 100))}%`,
        fontFamily: SUBTITLE_FACES[face],
      } as CSSProperties)
    : undefined;
  return (
    <div className="media-caption" style={style} dir="auto">
      {text}
    </div>
  );
}
