import type { Actor } from '@lumivane/core/music';

const AGENT = 'agent:';

/** Whoever names a turn's mark is an agent, and everybody else the user. */
export const actorOf = (actor: string): Actor =>
  actor.startsWith(AGENT) ? { kind: 'agent', user: actor.slice(AGENT.length) } : { kind: 'human', user: null };
