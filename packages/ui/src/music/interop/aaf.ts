/*
 * Checks the AAF form, turns it into the arguments of an export and runs that. `aafRequest` is the
 * gate: for a form that can't be exported it gives null, and `exportAaf` then changes nothing.
 * `isTimecode` uses the same parse, so a check of the field and the request agree. Progress and
 * reply go to a store together with the song's path.
 */
import { frameOfTimecode, frameRateOf, type MusicToolReplies } from '@lumivane/core/music';
import { create } from 'zustand';
import { currentProject, runProjectTool } from '../session/index.ts';
import { type AafForm, useProducePanel } from '../state/index.ts';
import { baseName } from './exports.ts';
import { projectFolder, songTitle } from './run.ts';

/** `source`: its recordings are carried over as they are. */
export type AafReply = MusicToolReplies['tessik_export_aaf'];

/**
 * Drop-frame counts at 29.97 alone: with 25 fps, a ticked box still goes out as false.
 */
const dropsFrames = ({ fps, dropFrame }: Pick<AafForm, 'fps' | 'dropFrame'>) => dropFrame && fps === 29.97;

/** As the engine takes it; null when there is no such time. */
function timecodeOf(form: AafForm): string | null {
  // People may write the drop-frame form with a semicolon: " 01:00:00;00 " becomes "01:00:00:00".
  const timecode = form.timecode.trim().replace(';', ':');
  const rate = frameRateOf(form.fps, dropsFrames(form));
  // A blank field is valid and stays an empty string. Other text must name a frame that exists: at
  // 25 fps the frames run from 0 to 24, so "10:00:00:25" gives null.
  return timecode === '' || (rate && frameOfTimecode(timecode, rate) !== null) ? timecode : null;
}

export const isTimecode = (form: AafForm): boolean => timecodeOf(form) !== null;

/** What the engine is asked for; null while the form can't be exported. */
export function aafRequest(form: AafForm, folder: string, fallback: string): Record<string, unknown> | null {
  const { embed, stereo, withInserts, bitDepth, fps, tracks } = form;
  const timecodeStart = timecodeOf(form);
  // Compared with null because the empty string is allowed and only leaves out the start time.
  // Likewise, undefined `tracks` passes and is left out, while an empty list is refused.
  if (timecodeStart === null || tracks?.length === 0) return null;
  return {
    out: `${folder}/aaf/${baseName(form.name || fallback, fallback, /\.aaf$/i)}.aaf`,
    ...{ embed, stereo, withInserts, bitDepth },
    ...(tracks && { tracks }),
    ...(timecodeStart && { timecodeStart, fps, dropFrame: dropsFrames(form) }),
  };
}

/** What became of the last export; `path` is the song's. */
export const useAafResult = create<{ path: string; reply: AafReply | null; progress: number }>()(() => ({
  path: '',
  reply: null,
  progress: 0,
}));

let running: AbortController | null = null;
export const cancelAaf = (): void => running?.abort();

export async function exportAaf(): Promise<void> {
  const project = currentProject();
  const { aaf, aafBusy } = useProducePanel.getState();
  const args = project && aafRequest(aaf, projectFolder(project), songTitle(project));
  if (!args || aafBusy) return;
  const controller = new AbortController();
  running = controller;
  useProducePanel.setState({ aafBusy: true });
  // Drops the previous reply before the wait, so an export without a reply leaves null here.
  useAafResult.setState({ path: project.path, reply: null, progress: 0 });
  const reply = await runProjectTool('tessik_export_aaf', args, {
    signal: controller.signal,
    onProgress: ({ fraction }) => useAafResult.setState({ progress: fraction }),
  });
  useProducePanel.setState({ aafBusy: false });
  if (reply) useAafResult.setState({ path: project.path, reply });
}
