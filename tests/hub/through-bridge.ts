// Drives a hub chat as a view would, but through `kq` alone.
import { execFileSync } from 'node:child_process';
import { readdirSync, readlinkSync } from 'node:fs';
import type { Api } from '@lumivane/core/capabilities';
import type { Approval, KvEvent, PermMode, PromptOptions } from '@lumivane/core/channels';
import type { Page } from 'playwright-core';
import type { Sandbox } from '../harness/index.ts';

interface Heard {
  events: KvEvent[];
  /** With the decision, once a card has closed. */
  cards: (Approval & { id: number; closed?: string })[];
  /** The number of the last event. */
  latest: number;
}

type Hub = Api['agent']['corvash'];
type Calls = { [Name in keyof Hub]: Hub[Name] };

/** A git project whose files are all committed. */
export function gitProject(sandbox: Sandbox, files: Record<string, string>): string {
  const cwd = sandbox.path('home/shop');
  sandbox.write(Object.fromEntries(Object.entries(files).map(([name, text]) => [`home/shop/${name}`, text])));
  const script = 'git init -q && git add -A && git -c user.name=T -c user.email=t@example.com commit -qm first';
  execFileSync('sh', ['-c', script], { cwd, env: sandbox.env });
  return cwd;
}

/** The processes that work in this folder, with their programs. */
export const processesIn = (folder: string) =>
  readdirSync('/proc').flatMap((name) => {
    try {
      const works = /^\d+$/.test(name) && readlinkSync(`/proc/${name}/cwd`) === folder;
      return works ? [{ pid: Number(name), program: readlinkSync(`/proc/${name}/exe`) }] : [];
    } catch {
      return [];
    }
  });

export async function listenTo(page: Page, sid: string, root: string) {
  const record = await page.evaluateHandle(async (sid) => {
    const heard: Heard = { events: [], cards: [], latest: 0 };
    window.kq.agent.on({
      event(of, event) {
        const { seq = heard.latest + 1 } = event as KvEvent;
        // What only a page can do comes once more.
        if (of !== sid || seq <= heard.latest) return;
        heard.latest = seq;
        heard.events.push(event as KvEvent);
      },
      approve: (of, id, card) => of === sid && heard.cards.push({ ...card, id }),
      tool() {},
    });
    window.kq.agent.sync.on({
      approvalDone(id, decision) {
        for (const card of heard.cards) if (card.id === id) card.closed = decision;
      },
    });
    await window.kq.agent.corvash.subscribe(sid);
    return heard;
  }, sid);
  const events = () => record.evaluate(({ events }) => events);
  const call = (name: string, args: unknown[]) =>
    page.evaluate(({ name, args }) => Object(window.kq.agent.corvash)[name](...args), { name, args });

  const chat = {
    events,
    harness: { shell: 'claude', session: undefined as string | undefined },
    /** The song that the chat is about. */
    music: undefined as string | undefined,
    hub: new Proxy({} as Calls, {
      get:
        (_, name: string) =>
        (...args: unknown[]) =>
          call(name, args),
    }),
    cards: () => record.evaluate(({ cards }) => cards),
    stop: () => page.evaluate((sid) => window.kq.agent.abort(sid), sid),
    answer: (id: number, decision: 'allow' | 'deny', value?: string) =>
      page.evaluate((answer) => window.kq.agent.approve(answer.id, answer.decision, answer.value), {
        id,
        decision,
        value,
      }),

    /** Waits for an event of this type, and gives the last one. */
    async event<Type extends KvEvent['type']>(type: Type) {
      await page.waitForFunction(([{ events }, type]) => events.some((one) => one.type === type), [
        record,
        type,
      ] as const);
      return (await events()).findLast((one) => one.type === type) as Extract<KvEvent, { type: Type }>;
    },

    async openCard() {
      const open = await page.waitForFunction(({ cards }) => cards.find(({ closed }) => !closed), record);
      return (await open.jsonValue())!;
    },

    /** Gives the turn's events. Like a view, it goes on with the session that the shell has reported. */
    async send(text: string, perm: PermMode = 'manual', options?: PromptOptions) {
      const config = {
        root,
        perm,
        engine: 'harness' as const,
        harness: chat.harness,
        ...(chat.music && { music: { path: chat.music } }),
      };
      const turn = await record.evaluate(
        async (heard, { sid, config, text, options }) => {
          const { events } = heard;
          const before = events.length;
          // One that was reset begins its numbers anew, and has forgotten who listens.
          heard.latest = (await window.kq.agent.corvash.subscribe(sid)).last;
          await window.kq.agent.configure(sid, config);
          await window.kq.agent.prompt(sid, text, [], options);
          return events.slice(before);
        },
        { sid, config, text, options },
      );
      for (const event of turn) if (event.type === 'harness_session') chat.harness.session = event.id || undefined;
      return turn;
    },
  };
  return chat;
}
