import type { SessionConfig } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { showOpenDialog } from '@lumivane/runtime';
import { askQuestion, configs, isChosenFolder, isVibe, rememberFolder } from '../../guard/index.ts';
import { allowProjectRoot } from '../../project-files/index.ts';
import { realOf } from '../../workspace/index.ts';
import { makeQuickFolder } from '../chat-folders/index.ts';
import { quickRoot } from '../prompts/index.ts';
import type { Turn } from '../turns/index.ts';

/** A code span that no path can end. */
function asCode(path: string): string {
  const longest = Math.max(0, ...(path.match(/`+/g) ?? []).map(({ length }) => length));
  const fence = '`'.repeat(longest + 1);
  return `${fence} ${path.replace(/\s+/g, ' ')} ${fence}`;
}

/** Null when the user cancels. */
async function askForFolder({ sid, window, signal }: Turn, folder: string, words: string): Promise<string | null> {
  const use = tx('使用这个文件夹');
  const other = tx('选择别的文件夹…');
  const none = tx('不用项目');
  const why = tx('这段对话的文件要在这个文件夹里工作，可这台设备上没有人选过它。智能体不用再问就能读里面的文件。');
  const question = {
    title: tx('要用这个文件夹吗？'),
    detail: `${asCode(realOf(folder))}\n\n${why}`,
    // A phone has no dialog of this computer's.
    options: window.role === 'phone' ? [use, none] : [use, other, none],
  };
  while (true) {
    const answer = await askQuestion(window, sid, question, signal);
    if (answer === use) return folder;
    if (answer === none) return makeQuickFolder(quickRoot(), words);
    if (answer !== other) return null;
    const dialog = { title: tx('选择项目文件夹'), button: tx('选择文件夹'), folders: true, create: true };
    const [chosen] = await showOpenDialog(window, dialog);
    if (chosen) return chosen;
  }
}

/**
 * Before any turn of a conversation: its folder is one that was chosen on this device, or the user is asked. Throws when
 * there is no answer.
 */
export async function settleFolder(turn: Turn, words: string): Promise<void> {
  const { sid } = turn;
  const folder = configs.get(sid)?.root;
  if (!isVibe(sid) || !folder || (await isChosenFolder(folder))) return;
  const settled = await askForFolder(turn, folder, words);
  if (!settled || turn.signal.aborted) throw new Error(tx('没有选定文件夹，所以消息没有发出'));
  rememberFolder(settled);
  if (settled === folder) return;
  configs.patch(sid, { root: settled });
  allowProjectRoot(settled);
  turn.emit({ type: 'project', project: settled });
}

/** During a turn a conversation moves to no folder that the user would have to be asked about. */
export async function withSettledFolder(sid: string, config: SessionConfig): Promise<SessionConfig> {
  const folder = configs.get(sid)?.root;
  if (!isVibe(sid) || !folder || folder === config.root || (await isChosenFolder(config.root))) return config;
  return { ...config, root: folder };
}
