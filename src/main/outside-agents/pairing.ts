import { randomBytes } from 'node:crypto';
import { mt, tx } from '@lumivane/core/i18n';
import { type AppMsg, CLI_SESSION_CLIENT, sha } from '../../agent-socket/index.ts';
import type { AskOutcome, AskUser } from './cards.ts';
import type { Client, ClientStore } from './store.ts';

const keyOf = (name: string) => name.trim().toLowerCase();

/** Keeps a program from pestering the user with pairing cards. */
export class PairGate {
  #active = false;
  /** By name, until when it stays refused. */
  readonly #denied = new Map<string, number>();
  #shown: number[] = [];
  readonly #limits;

  constructor({ now = Date.now, cooldown = 60_000, cards = 6, window = 60_000 } = {}) {
    this.#limits = { now, cooldown, cards, window };
  }

  /** Why no card may be shown. Without a reason the gate is held, and `leave` must follow. */
  enter(name: string): 'busy' | 'cooldown' | 'rate' | undefined {
    const { now, cards, window } = this.#limits;
    const time = now();
    if (this.#active) return 'busy';
    if ((this.#denied.get(keyOf(name)) ?? 0) > time) return 'cooldown';
    this.#shown = this.#shown.filter((shown) => shown > time - window);
    if (this.#shown.length >= cards) return 'rate';
    this.#active = true;
    this.#shown.push(time);
  }

  leave(name: string, outcome: AskOutcome): void {
    this.#active = false;
    if (outcome === 'deny') this.#denied.set(keyOf(name), this.#limits.now() + this.#limits.cooldown);
  }
}

const REFUSALS = {
  cooldown: () =>
    mt('用户刚在 app 里拒绝了连接，过一会儿再试', 'The user just declined the connection in the app; try again later'),
  busy: () =>
    mt(
      'Lumivane 里已有一个连接请求在等用户确认，稍后再试',
      'Another connection request is already waiting for the user in Lumivane; try again shortly',
    ),
  rate: () => mt('连接请求太频繁了，稍后再试', 'Too many connection requests; try again later'),
  timeout: () =>
    mt(
      'Lumivane 里的授权请求 3 分钟没有人回应，已取消',
      'Nobody answered the authorization request in Lumivane within 3 minutes; it was canceled',
    ),
  deny: () => mt('用户没有在 Lumivane 里允许这次连接', 'The user did not allow this connection in Lumivane'),
};

/** It shows the name as it was given, never a product's label: anyone can claim any name. */
const pairingCard = (name: string) => ({
  kind: 'pair' as const,
  client: name,
  title: tx('「{name}」想连接 Lumivane', { name }),
  detail:
    name === CLI_SESSION_CLIENT
      ? tx('允许后它能查看和修改你的书库，并在你另行同意的项目里运行 AI 任务')
      : tx('允许后它能查看和修改你的书库'),
});

/** Asks the user to allow a new client. Gives neither client nor refusal when the signal ended the question. */
export async function pair(
  name: string,
  signal: AbortSignal,
  { gate, ask, store }: { gate: PairGate; ask: AskUser; store: ClientStore },
): Promise<{ client?: Client; token?: string; refusal?: AppMsg }> {
  const refuse = (reason: keyof typeof REFUSALS) => ({ refusal: { t: 'denied' as const, error: REFUSALS[reason]() } });
  const shut = gate.enter(name);
  if (shut) return refuse(shut);
  const outcome = await ask(pairingCard(name), signal);
  gate.leave(name, outcome);
  if (outcome === 'abort') return {};
  if (outcome !== 'allow') return refuse(outcome);

  const token = randomBytes(32).toString('base64url');
  const now = Date.now();
  const client = { id: randomBytes(6).toString('hex'), name, hash: sha(token), created: now, lastSeen: now };
  store.change((stored) => {
    stored.clients = [...stored.clients.filter((other) => other.name !== name), client];
  });
  return { client, token };
}
