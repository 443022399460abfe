// What a conversation has that a bot started. Its owner allowed the bot no more than that.
import { resolve } from 'node:path';
import type { AgentTool } from '@earendil-works/pi-agent-core';
import { APP_TOOL_DECLS, appToolsForBots } from '@lumivane/ai/library-tools';
import type { ToolGroup } from '@lumivane/ai/plan';
import type { BotToolScope } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { approveCall, configs, permGuard } from '../../guard/index.ts';
import { notBotDir, realOf, relativePath } from '../../workspace/index.ts';
import { tellLibrary } from '../../workspace-files/index.ts';
import { requireWorkingFolder } from '../chat-folders/index.ts';
import { captureFile, checkpoints } from '../checkpoints/index.ts';
import { editProjectTools, reviewTools } from '../project-review/index.ts';
import { seenFiles } from '../seen-files/index.ts';

/**
 * The tools that need the web permission one by one; the browser is closed as a whole group.
 */
const WEB_TOOLS = ['web_fetch', 'web_search', 'download'];

/** The whole list of a conversation that only reads, or only edits files; null for any other. */
export function limitedTools(sid: string, root: string): AgentTool[] | null {
  const { botReadOnly, botEditOnly } = configs.get(sid) ?? {};
  if (!botReadOnly && !botEditOnly) return null;
  // An empty list, not null: null would give the chat the usual tools, though it is limited.
  if (!root) return [];
  // The folder's real place is fixed when the tools are made. Each call compares it again, so if
  // the path has since come to lead elsewhere, the call fails instead of working in another
  // folder.
  const place = realOf(root);
  return toolsWithin(sid, root, Boolean(botReadOnly)).map((tool) => ({
    ...tool,
    async execute(...call) {
      await requireWorkingFolder(root);
      if (realOf(root) !== place) throw new Error('The project folder has been replaced');
      return tool.execute(...call);
    },
  }));
}

function toolsWithin(sid: string, root: string, readOnly: boolean): AgentTool[] {
  // Asks the guard as if the file were to be read. A denial comes as an exception, and whatever
  // else goes wrong also counts as hidden.
  async function isHidden(path: string): Promise<boolean> {
    try {
      permGuard.denied(sid, { tool: 'read_file', input: { path } }, root);
      return false;
    } catch {
      return true;
    }
  }
  if (readOnly) return reviewTools(root, isHidden);

  const seen = seenFiles(sid);
  // Runs before each write, cheapest refusal first. The check for changes by others follows the
  // approval, since the file may change while the card is open, and the checkpoint is taken last,
  // just before the content is replaced.
  async function beforeWrite(path: string, content: string, signal?: AbortSignal): Promise<void> {
    const name = relativePath(root, path);
    notBotDir(path, name);
    const call = { tool: 'write_file', input: { path, content } };
    await approveCall(sid, call, { tool: 'write_file', title: tx('写入文件'), detail: path }, signal, { root });
    await seen.mayReplace(path, name, true);
    await captureFile(sid, path, root);
    // Set only once the checkpoint exists; an earlier refusal leaves it empty, so there is nothing
    // to settle.
    written = path;
  }
  let written = '';
  return editProjectTools(root, beforeWrite, isHidden).map((tool) => ({
    ...tool,
    async execute(...call) {
      // Noted before the content is fetched, so a change that slips in between counts as later
      // than the read.
      if (tool.name === 'read_file') await seen.read(resolve(root, (call[1] as { path: string }).path));
      if (tool.name !== 'project_write') return tool.execute(...call);
      try {
        const result = await tool.execute(...call);
        // The chat knows what it has just written, so its next write to the same file is not taken
        // for one over somebody else's change.
        await seen.read(written);
        tellLibrary(written);
        return { ...result, details: { path: written } };
      } finally {
        // Runs after a failed write as well. An error while settling is swallowed, so that it
        // can't replace the result or the write's own error.
        if (written) await checkpoints.settle(sid, written).catch(() => {});
        written = '';
      }
    },
  }));
}

const everything = { offersGroup: (_: ToolGroup) => true, offersTool: (_: string) => true };

/** What a bot's own settings leave of the usual tools. Whatever they don't name is off. */
export function delegatedScope(scope: BotToolScope | undefined): typeof everything {
  // No scope at all means no limits, whereas an empty one closes browser, desktop and phone. The
  // widget closes only on an explicit false.
  if (!scope) return everything;
  const { web, screen, desktop, phone, widget, app } = scope;
  const closed = new Set<ToolGroup>([
    ...(web && screen ? [] : (['browser'] as const)),
    ...(desktop ? [] : (['desktop'] as const)),
    ...(phone ? [] : (['phone'] as const)),
    ...(widget === false ? (['widget'] as const) : []),
  ]);
  // Holds the names to refuse. It starts with every app tool, and the web tools unless web is on;
  // then what the bot's app setting allows is taken out again.
  const left = new Set([...APP_TOOL_DECLS.map(({ name }) => name), ...(web ? [] : WEB_TOOLS)]);
  for (const name of appToolsForBots(app)) left.delete(name);
  return { offersGroup: (group) => !closed.has(group), offersTool: (name) => !left.has(name) };
}
