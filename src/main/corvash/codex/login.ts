// The account also holds an address and a workspace. Only the state and the plan are taken from it.
import type { KvLogin } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';
import type { LoginCtx } from '../adapter/index.ts';
import { safePlan } from '../queries/index.ts';
import type { Rpc } from '../streams/index.ts';
import { askCodex } from './query.ts';

export function parseCodexAccount(answer: unknown): Omit<KvLogin, 'id'> {
  const { account, requiresOpenaiAuth } = Object(answer);
  if (account === null) return { state: requiresOpenaiAuth === false ? 'gateway' : 'out' };
  if (!isRecord(account)) return { state: 'unknown' };
  const plan = safePlan(account.planType) ?? (account.type === 'apiKey' ? 'api' : undefined);
  return { state: 'in', ...(plan && { plan }) };
}

export async function codexLogin(ctx: LoginCtx, live?: Rpc): Promise<KvLogin> {
  return { id: ctx.info.id, ...parseCodexAccount(await askCodex(ctx, 'account/read', { refreshToken: false }, live)) };
}
