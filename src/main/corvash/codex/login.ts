// The account also holds an address and a workspace. Only the state and the plan are taken from it.
import type { KvLogin } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';
import type { LoginCtx } from '../adapter/index.ts';
import { safePlan } from '../queries/index.ts';
import { queryCodex } from './query.ts';

export function parseCodexAccount(answer: unknown): Omit<KvLogin, 'id'> {
  const { account, requiresOpenaiAuth } = Object(answer);
  if (account === null) return { state: requiresOpenaiAuth === false ? 'gateway' : 'out' };
  if (!isRecord(account)) return { state: 'unknown' };
  const plan = safePlan(account.planType) ?? (account.type === 'apiKey' ? 'api' : undefined);
  return { state: 'in', ...(plan && { plan }) };
}

export async function codexLogin({ info: { id, path }, ...launch }: LoginCtx): Promise<KvLogin> {
  const answer =
    path && (await queryCodex(path, launch, (request) => request('account/read', { refreshToken: false })));
  return { id, ...parseCodexAccount(answer) };
}
