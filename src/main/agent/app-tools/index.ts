import type { AgentTool } from '@earendil-works/pi-agent-core';
import { APP_TOOL_DECLS } from '@lumivane/ai/library-tools';
import { mt } from '@lumivane/core/i18n';
import type { AppWindow } from '@lumivane/runtime';
import { approveCall, permGuard } from '../../guard/index.ts';
import { currentVaultRoot } from '../../library/index.ts';
import { execAppTool } from './execute.ts';

export { type AppToolOptions, execAppTool } from './execute.ts';
export { needsAsk } from './outside.ts';

interface Caller {
  window: AppWindow;
  sid: string;
  root(): string;
  /** A subagent or a workflow's worker, in whose name the cards ask. */
  asker?: { label: string; run?: string };
}

/** Work in the background outlives a change of library, and the other one may have a collection of the same name. */
function refuseOtherLibrary(own: ReturnType<typeof currentVaultRoot>): void {
  if (currentVaultRoot() === own) return;
  throw new Error(
    mt(
      '用户已经换了一个书库，这段对话不能再用书库工具。',
      'The user has opened another library, so this conversation can no longer use the library tools.',
    ),
  );
}

/** The library tools as the agent loop takes them: all, or those of these names. */
export function appTools({ window, sid, root, asker }: Caller, names?: readonly string[]): AgentTool[] {
  const scope = asker?.run ? `${asker.run}#${asker.label}` : asker?.label;
  const library = currentVaultRoot();
  return APP_TOOL_DECLS.filter(({ name }) => names?.includes(name) ?? true).map((decl) => {
    const { name, label, description, parameters, confirm } = decl;
    return {
      name,
      label,
      description,
      parameters,
      executionMode: 'sequential',
      async execute(_id, args, signal) {
        refuseOtherLibrary(library);
        const folder = root() || undefined;
        // Deny rules and plan mode also hold for the tools that never ask.
        permGuard.denied(sid, { tool: name, input: args as Record<string, unknown> }, folder);
        const content = await execAppTool(window, decl, args, signal, {
          sid,
          root: () => folder,
          async approve(card, input, _, files) {
            const title = asker ? `${asker.label} · ${card.title}` : card.title;
            const asked = { ...card, title, worker: asker?.run, hard: confirm };
            await approveCall(sid, { tool: name, input, files }, asked, signal, { root: folder, confirm, scope });
            refuseOtherLibrary(library);
          },
        });
        return { content, details: undefined };
      },
    };
  });
}
