import type { BotCard, BotId, BotListEntry, BotMethod, BotRequests } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';

/** A computer with bots, as far as moving one needs it. */
export interface MoveHost {
  key: string;
  id: string;
  name: string;
  /** Whether it answers, and lets bots be moved away. */
  mayGive: boolean;
  /** Rejects with a code, a colon, a blank and the reason. */
  ask<Method extends BotMethod>(method: Method, params: Parameters<BotRequests[Method]>[0]): Promise<unknown>;
  /** Resolves when the computer answers again. */
  reachable(): Promise<void>;
}

/** With these nothing has happened. */
const REFUSED = ['invalid', 'unknown-method', 'not-found', 'not-mine', 'conflict', 'rules-full'];

const codeOf = (error: unknown): string =>
  /(?:^|: )([a-z-]+): ?/.exec(String((error as Error)?.message ?? error))?.[1] ?? '';

/** By bot: an undo is only for the attempt that it belongs to. */
const attempts = new Map<BotId, number>();
const count = (id: BotId): number => {
  const next = (attempts.get(id) ?? 0) + 1;
  attempts.set(id, next);
  return next;
};

const unreachable = ({ name }: MoveHost) => new Error(tx('连不上 {hostName}', { hostName: name }));
const told = (host: MoveHost, error: unknown, codes: string[]) =>
  codes.includes(codeOf(error)) ? unreachable(host) : error;

/**
 * Moves a bot to another computer: the one that runs it gives it away, then the other takes it. What can't be finished is
 * undone as soon as that is possible; until then the first computer offers to take the bot back.
 */
export async function moveBotToHost(bot: BotCard, hosts: readonly MoveHost[], to: string): Promise<unknown> {
  const { id } = bot;
  const target = hosts.find(({ key }) => key === to);
  if (!target?.id) throw new Error(tx('这台电脑没连着'));
  const owner = hosts.find(({ key, id: hostId, mayGive }) => key !== to && hostId === bot.host.id && mayGive);
  if (!owner) {
    count(id);
    return target.ask('bots.claim', { id });
  }

  const token = crypto.randomUUID();
  const release = () => owner.ask('bots.release', { id, to: { id: target.id, name: target.name }, token });
  const takeBack = () => owner.ask('bots.unrelease', { id, token });
  async function undo(attempt: number): Promise<void> {
    while (attempts.get(id) === attempt)
      try {
        await takeBack();
        return;
      } catch (error) {
        if (!['offline', 'unsure'].includes(codeOf(error))) return;
        await owner!.reachable();
      }
  }

  let pack: unknown;
  try {
    pack = await release().catch(async (error) => {
      if (codeOf(error) !== 'not-mine') throw error;
      await takeBack().catch(() => {
        throw error;
      });
      return release();
    });
  } catch (error) {
    if (codeOf(error) === 'offline' || REFUSED.includes(codeOf(error))) throw error;
    const attempt = count(id);
    void owner.reachable().then(() => undo(attempt));
    throw told(owner, error, ['unsure', 'revoked']);
  }

  const attempt = count(id);
  try {
    const taken = await target.ask('bots.claim', { id, pack });
    count(id);
    return taken;
  } catch (error) {
    if (codeOf(error) === 'offline' || REFUSED.includes(codeOf(error))) {
      await undo(attempt);
      throw told(target, error, ['offline']);
    }
    void settle(target, id, () => undo(attempt));
    throw told(target, error, ['unsure', 'revoked']);
  }
}

/** Looks where a bot is, once the computer that may have taken it answers again. */
async function settle(target: MoveHost, id: BotId, undo: () => Promise<void>): Promise<void> {
  await target.reachable();
  const { bots } = (await target.ask('host.snapshot', undefined).catch(() => ({ bots: null }))) as {
    bots: BotListEntry[] | null;
  };
  // Whoever can't say so may have it: then its owner decides.
  if (bots && !bots.some(({ bot, mine }) => bot.id === id && mine)) await undo();
}
