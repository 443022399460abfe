import { BOT_MAX, type BotRun } from '@lumivane/core/bots';
import type { PermAction, PermEffect } from '../../guard/index.ts';
import { readOutside } from '../taint/index.ts';

export type CardTag =
  'again' | 'money' | 'security' | 'after-web' | 'new-site' | 'leaves-computer' | 'irreversible' | 'unattended';

const REACHES_SITE: ReadonlySet<PermEffect> = new Set<PermEffect>([
  'read_external',
  'download',
  'browser_open',
  'browser_interact',
  'browser_commit',
  'exec_net',
]);

/** What the card warns of, the gravest first. */
export function cardTags(
  { effect, taintSensitive, leavesComputer, reversible }: PermAction,
  { taint, unattended }: Pick<BotRun, 'taint' | 'unattended'>,
  reason?: 'taint' | 'risk' | 'rule' | 'again',
): CardTag[] {
  const tainted = readOutside(taint);
  const tags: [CardTag, boolean][] = [
    ['again', reason === 'again'],
    ['money', effect === 'payment'],
    ['security', effect === 'security_setting' || effect === 'persistence'],
    ['after-web', tainted && reason === 'taint'],
    ['new-site', REACHES_SITE.has(effect) && taintSensitive],
    ['leaves-computer', leavesComputer],
    ['irreversible', !reversible],
    ['after-web', tainted],
    ['unattended', unattended],
  ];
  return [...new Set(tags.flatMap(([tag, holds]) => (holds ? tag : [])))].slice(0, BOT_MAX.cardTags);
}
