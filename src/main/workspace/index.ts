/*
 * Connects the interface's requests about the workspace to the code that answers them, and passes
 * on the path checks for other modules. No root is kept here: choosing and resetting only change
 * the saved `workspacePath`, from which `workspaceRoot` works out the root at each call.
 */
import { tx } from '@lumivane/core/i18n';
import { type Sender, showOpenDialog } from '@lumivane/runtime';
import { handle } from '../channels/index.ts';
import { loadConfig, saveConfig } from '../config/index.ts';
import { dirsExist } from './folder-checks.ts';
import { workspaceRoot } from './paths.ts';
import { readWorkspaceImage, wsFiles } from './references.ts';

export {
  botDirs,
  inWorkspace,
  isInside,
  notBotDir,
  reallyInside,
  realOf,
  relativePath,
  requireRoot,
  workspaceRoot,
  wsWritable,
} from './paths.ts';

async function choose({ window }: Sender): Promise<string | null> {
  const [folder] = await showOpenDialog(window, {
    title: tx('选择 AI 工作区'),
    button: tx('用作工作区'),
    folders: true,
    create: true,
  });
  if (folder) saveConfig({ ...loadConfig(), workspacePath: folder });
  return folder ?? null;
}

/**
 * The root is looked up after saving, so the answer is already the open library, or null without
 * one.
 */
function reset(): string | null {
  saveConfig({ ...loadConfig(), workspacePath: undefined });
  return workspaceRoot();
}

export function registerWorkspace(): void {
  // `custom` stays true when the chosen folder has vanished, although `path` is then the library.
  handle('workspace:get', () => ({ path: workspaceRoot(), custom: Boolean(loadConfig().workspacePath) }));
  handle('workspace:choose', choose);
  handle('workspace:reset', reset);
  handle('workspace:files', () => wsFiles());
  handle('workspace:readImage', (_, path) => readWorkspaceImage(path));
  handle('agent:dirsExist', (_, folders) => dirsExist(folders));
}
