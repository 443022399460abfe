import type { AgentTool } from '@earendil-works/pi-agent-core';
import { readingToolDefs } from '@lumivane/ai/reading-tools';
import { mt } from '@lumivane/core/i18n';
import type { AppWindow } from '@lumivane/runtime';
import { permGuard } from '../../guard/index.ts';
import { replyContent, runInRenderer } from '../page-calls/index.ts';

/** The reading assistant's card tools. None of them asks: what they would change waits for review in the window. */
export const readingTools = (window: AppWindow, sid: string, sub = false): AgentTool[] =>
  readingToolDefs(sub).map((def) => ({
    ...def,
    async execute(_id, args, signal) {
      const input = args as Record<string, unknown>;
      permGuard.denied(sid, { tool: def.name, input });
      const reply = await runInRenderer(window, sid, def.name, input, signal);
      const error = reply.error || mt('工具执行失败', 'Tool execution failed');
      return { content: await replyContent({ ...reply, error }), details: {} };
    },
  }));
