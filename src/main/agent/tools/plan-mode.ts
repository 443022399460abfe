import type { AgentTool } from '@earendil-works/pi-agent-core';
import { normalizePerm } from '@lumivane/ai/guard';
import { planToolDecl } from '@lumivane/ai/plan';
import { tx } from '@lumivane/core/i18n';
import { sendTo } from '../../channels/index.ts';
import { askQuestion, configs } from '../../guard/index.ts';
import { orAnotherWindow } from '../../window-list/index.ts';
import type { ToolScope } from './tool.ts';

/** The tool that ends plan mode, for a conversation that is in it. */
export function planTools({ window, sid }: Pick<ToolScope, 'window' | 'sid'>): AgentTool[] {
  if (normalizePerm(configs.get(sid)?.perm) !== 'plan') return [];
  return [
    planToolDecl({
      ask: (plan, options, signal) =>
        askQuestion(window, sid, { title: tx('方案好了'), detail: plan, options }, signal),
      setMode(perm) {
        configs.patch(sid, { perm });
        sendTo(orAnotherWindow(window), 'agent:event', sid, { type: 'perm', perm });
      },
    }),
  ];
}
