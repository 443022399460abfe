// One tool, which does nothing but ask the user.

import type { AppWindow } from '../../../packages/runtime/src/types.ts';
import { askApproval } from '../../../src/main/guard/index.ts';

export * from '../../../src/main/agent/tools/index.ts';

export const makeTools = async (window: AppWindow, sid: string) => [
  {
    name: 'ask_first',
    label: 'Ask',
    description: 'Asks first',
    parameters: { type: 'object', properties: {} },
    // Holds the model's turn until the question is settled. A refusal is no error: it goes back as
    // the text "denied", and the model answers once more.
    async execute(_id: string, _args: unknown, signal?: AbortSignal) {
      const isAllowed = await askApproval(window, sid, { tool: 'ask_first', title: 'Ask', detail: 'x' }, signal);
      return { content: [{ type: 'text', text: isAllowed ? 'allowed' : 'denied' }], details: {} };
    },
  },
];
