import type { Actor } from '@lumivane/core/music';
import { isAgent } from '../engine/index.ts';

/** Whoever names a turn's mark is an agent, and everybody else the user. */
export const actorOf = (actor: string): Actor =>
  isAgent(actor) ? { kind: 'agent', user: actor.slice('agent:'.length) } : { kind: 'human', user: null };
