/*
 * Gives the tests a turn without the interface and a look at the processes behind it. `runTurn`
 * works inside the page: it listens for cards, sets up the conversation, sends the text and reads
 * the stored messages back. `piProcesses` searches Linux's `/proc` by an environment variable that
 * holds a path in the sandbox.
 */
import { readdirSync, readFileSync } from 'node:fs';
import type { ChatMessage } from '@lumivane/ai/chat';
import type { Approval, PromptOptions, SessionConfig } from '@lumivane/core/channels';
import type { Page } from 'playwright-core';
import type { Sandbox } from '../harness/index.ts';

/** Runs one turn without the chat's views, and gives what its conversation has then. Every card gets the same answer. */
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
      const cards: Approval[] = [];
      // Listening starts before the prompt, since an unanswered card would keep the turn waiting.
      const stop = agent.on({
        event() {},
        tool() {},
        approve(_, id, card) {
          cards.push(card);
          void agent.approve(id, answer);
        },
      });
      await agent.configure(sid, config);
      await agent.prompt(sid, text, undefined, options);
      stop();
      const now = await agent.sync.look(sid);
      if (!now || now === 'gone') throw new Error('There is no conversation');
      const pieces = await Promise.all(now.content!.messages.map((piece) => new Response(piece as BodyInit).text()));
      // Each piece is the JSON of one message, so commas and brackets make an array of them.
      const messages: ChatMessage[] = JSON.parse(`[${pieces.join(',')}]`);
      // Only what follows the last user message counts, so earlier turns of the same conversation
      // add no tools or errors.
      const answers = messages.slice(messages.findLastIndex(({ role }) => role === 'user') + 1);
      return {
        cards,
        text: answers.map((each) => each.text).join(''),
        tools: answers.flatMap((each) => each.tools),
        errors: answers.flatMap(({ error }) => error ?? []),
      };
    },
    { sid, config, text, answer, options },
  );

function procFile(pid: string, name: string): string {
  try {
    // A process can end between the listing and this read, and other entries of `/proc` have no
    // such file; both give an empty text.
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
