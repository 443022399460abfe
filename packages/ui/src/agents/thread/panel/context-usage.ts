import { addUsage } from '@lumivane/ai/metrics';
import type { AiStatus, Usage } from '@lumivane/core/channels';
import { MUSIC_CTX_CAP } from '@lumivane/core/music';
import type { ChatSession } from '../../chat/index.ts';
import { findModel, useModels } from '../../models/index.ts';
import { messageDigest } from '../tools/digest.ts';

export interface ContextUsage {
  /** Tokens. */
  used: number;
  window?: number;
  /** The share of the window that is in use. */
  part?: number;
  high: boolean;
  source: 'harness' | 'model' | 'none';
  /** What the whole conversation has spent. */
  total?: Usage;
}

type Session = Pick<ChatSession, 'messages' | 'engine' | 'model' | 'ctxCap' | 'music' | 'harnessCtx'>;

const HIGH = 0.8;

/** The tokens to which a conversation is held, by the user's choice or because it is about a song. */
export const ctxCapOf = ({ ctxCap, music }: Pick<ChatSession, 'ctxCap' | 'music'>): number | undefined =>
  ctxCap || (music ? MUSIC_CTX_CAP : undefined);

function windowOf({ model, ...session }: Session, status: AiStatus | undefined): number | undefined {
  const ctxCap = ctxCapOf(session);
  const own = findModel(status, model ?? status?.effective.agent)?.contextWindow;
  return own && ctxCap ? Math.min(own, ctxCap) : own || ctxCap;
}

/** How full a conversation's context is. */
export function chatContextUsage(session: Session, status = useModels.getState().status): ContextUsage {
  const { messages, engine, harnessCtx } = session;
  const total = messages.reduce<Usage | undefined>((sum, one) => addUsage(sum, messageDigest(one).usage), undefined);
  const hub = engine === 'harness';
  const used = hub ? harnessCtx?.used : messages.findLast(({ ctx }) => ctx)?.ctx;
  const window = hub ? harnessCtx?.window : windowOf(session, status);
  const part = window ? Math.min(1, (used ?? 0) / window) : 0;
  return {
    used: used ?? 0,
    ...(window ? { window, part } : {}),
    high: part >= HIGH,
    source: used === undefined ? 'none' : hub ? 'harness' : 'model',
    ...(total && { total }),
  };
}
