/*
 * Turns a track's change of folder into mixer commands, worked out from the open project's
 * folders, and commits them together; when nothing changes, nothing is committed.
 */
import { tx } from '@lumivane/core/i18n';
import { PROJECT_ROW } from '@lumivane/core/music';
import { commitEdit } from '../../edits/index.ts';
import { currentProject } from '../../session/index.ts';
import { folderCommands } from './routing.ts';

/** Moves a track into a folder, or out of every one. */
export async function setStripFolder(trackId: string, folder: string | null): Promise<void> {
  const folders = currentProject()?.mirror.getRow('project', PROJECT_ROW)?.mixer?.folders ?? {};
  const commands = folderCommands(folders, trackId, folder);
  if (commands.length > 0) await commitEdit(commands, tx('基础文件夹'));
}
