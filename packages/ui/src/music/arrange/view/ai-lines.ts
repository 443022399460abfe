/*
 * Puts the loop, the selected track and the selected clips into words, one line each, from the
 * view state and the mirror. Selected ids that the mirror no longer holds are left out, and null
 * means there is nothing to tell.
 */
import { mt } from '@lumivane/core/i18n';
import type { BarMap } from '@lumivane/core/music';
import type { ProjectMirror } from '@lumivane/tessik-client/mirror';
import { useArrangeView } from '../../state/index.ts';
import { barOf } from '../lanes/model.ts';

/** What the AI conversation is told of the arrangement. */
export function aiLines(mirror: ProjectMirror, map: BarMap): string | null {
  const { loop, loopOn, selTrack, selClips } = useArrangeView.getState();
  const lines: string[] = [];
  // A line break within a track name would otherwise look like a further entry.
  const oneLine = (text: string) => text.replace(/\s+/g, ' ').trim();
  if (loop) {
    const first = barOf(map, loop[0]);
    // The loop's end is exclusive: with bars of 1920 ticks, 0–7680 stops where bar 5 starts, so
    // tick 7679 gives bars 1–4. Math.max keeps an empty loop from ending before its start.
    const last = barOf(map, Math.max(loop[0], loop[1] - 1));
    const state = loopOn ? mt('开着', 'on') : mt('关着', 'off');
    lines.push(mt(`循环区：第 ${first}–${last} 小节（${state}）`, `Loop: bars ${first}–${last} (${state})`));
  }
  const track = selTrack === null ? undefined : mirror.getRow('tracks', selTrack);
  if (track) {
    const name = oneLine(track.name);
    lines.push(mt(`选中的轨：${track.id}（${name}）`, `Selected track: ${track.id} (${name})`));
  }
  for (const id of selClips) {
    const clip = mirror.getRow('clips', id);
    if (clip) {
      const { startBar, endBar } = clip;
      lines.push(
        mt(`选中的片段：${id}，第 ${startBar}–${endBar} 小节`, `Selected clip: ${id}, bars ${startBar}–${endBar}`),
      );
    } else if (mirror.has('audioClips', id)) lines.push(mt(`选中的音频片段：${id}`, `Selected audio clip: ${id}`));
  }
  return lines.length > 0 ? lines.join('\n') : null;
}
