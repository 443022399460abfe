import { readdirSync, readFileSync } from 'node:fs';
import type { AgentEvent, Approval, PromptOptions, SessionConfig } from '@lumivane/core/channels';
import type { Page } from 'playwright-core';
import type { Sandbox } from '../harness/index.ts';

/** Runs one turn without the chat's views. Every card gets the same answer. */
export const runTurn = (
  page: Page,
  sid: string,
  config: SessionConfig,
  text: string,
  answer: 'allow' | 'deny' = 'deny',
  options: PromptOptions = {},
) =>
  page.evaluate(
    async ({ sid, config, text, answer, options }) => {
      const { agent } = window.kq;
      const [events, cards]: [AgentEvent[], Approval[]] = [[], []];
      const ended = Promise.withResolvers<void>();
      const stop = agent.on({
        event(of, event) {
          if (of === sid) events.push(event);
          if (of === sid && event.type === 'done') ended.resolve();
        },
        tool() {},
        approve(_, id, card) {
          cards.push(card);
          void agent.approve(id, answer);
        },
      });
      await agent.configure(sid, config);
      await Promise.all([agent.prompt(sid, text, undefined, options), ended.promise]);
      stop();
      return { events, cards, text: events.map((event) => (event.type === 'delta' ? event.text : '')).join('') };
    },
    { sid, config, text, answer, options },
  );

function procFile(pid: string, name: string): string {
  try {
    return readFileSync(`/proc/${pid}/${name}`, 'utf8');
  } catch {
    return '';
  }
}

/** The Pi processes of one application, with all that they were started with. */
export const piProcesses = (sandbox: Sandbox) =>
  readdirSync('/proc')
    .map((pid) => ({ pid: Number(pid), given: procFile(pid, 'cmdline') + procFile(pid, 'environ') }))
    .filter(({ pid, given }) => pid && given.includes(`PI_CODING_AGENT_DIR=${sandbox.path('data')}`));
