/*
 * Exports strips of the current project into a new timestamped folder, then records diffusion
 * credits and shows a toast with the file count. The result is null without a project or without a
 * reply, and in both cases the earlier diffusion record stays.
 */
import { tx } from '@lumivane/core/i18n';
import { MASTER, type MusicToolReplies } from '@lumivane/core/music';
import { useAppStore } from '../../frame/app/index.ts';
import { currentProject, runProjectTool, type ToolOptions } from '../session/index.ts';
import { readDiffusionCredits, recordDiffusion } from './diffusion.ts';

export interface StemsRequest {
  tap: 'post' | 'pre';
  withMasterFx: boolean;
  /** Null for all. */
  strips: readonly string[] | null;
}

/** Writes each strip to a file, into a folder of their own beside the song. */
export async function exportStemFiles(
  { tap, withMasterFx, strips }: StemsRequest,
  options: ToolOptions = {},
): Promise<{ outDir: string; reply: MusicToolReplies['tessik_export_stems'] } | null> {
  const project = currentProject();
  if (!project) return null;
  const { path, mirror } = project;
  // A backslash is used only if the path contains no forward slash at all.
  const slash = path.includes('\\') && !path.includes('/') ? '\\' : '/';
  // The UTC time is cut to seconds and each non-digit becomes a hyphen, so the folder name has no
  // colons, which Windows forbids.
  const stamp = new Date().toISOString().slice(0, 19).replace(/\D/g, '-');
  const outDir = [path.slice(0, path.lastIndexOf(slash)), 'bounces', `stems-${stamp}`].join(slash);
  // Null adds neither list; ids unknown as tracks count as buses, and the master is left out.
  const chosen = strips && {
    tracks: strips.filter((id) => mirror.has('tracks', id)),
    buses: strips.filter((id) => !mirror.has('tracks', id) && id !== MASTER),
  };
  const args = { outDir, tap, withMasterFx, ...chosen };
  const reply = await runProjectTool('tessik_export_stems', args, options);
  if (!reply) return null;
  const n = reply.files.length;
  recordDiffusion(reply);
  const mark = readDiffusionCredits(reply) ? tx('（{text}）', { text: tx('含扩散') }) : '';
  useAppStore.getState().showToast(tx('已导出 {n} 个文件', { n }) + mark);
  return { outDir, reply };
}
