/*
 * Picks the warning tags for an approval card from the action, the state of the run and the reason
 * for asking. Each tag is paired with its condition in a fixed order of gravity, and those that
 * hold are made unique and cut to the limit. The order of the list therefore decides which
 * warnings are lost when there are too many.
 */
import { BOT_MAX, type BotRun } from '@lumivane/core/bots';
import { type PermAction, type PermEffect, printsNoFile, readOnlyCommand } from '../../guard/index.ts';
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

/** Whether a command is known to work on files of this computer and nothing else. */
const isLocalCommand = ({ effect, target }: PermAction): boolean =>
  effect === 'exec_unsandboxed' &&
  target?.command !== undefined &&
  !target.hosts &&
  !/[\\/]{2}/.test(target.command) &&
  (printsNoFile(target.command) || readOnlyCommand(target.command));

/** What the card warns of, the gravest first. */
export function cardTags(
  action: PermAction,
  { taint, unattended }: Pick<BotRun, 'taint' | 'unattended'>,
  reason?: 'taint' | 'risk' | 'rule' | 'again',
): CardTag[] {
  const { effect, taintSensitive, leavesComputer, reversible } = action;
  const tainted = readOutside(taint);
  // `after-web` stands here twice: it ranks high when the taint is the reason for asking, and low
  // when the run is merely tainted.
  const tags: [CardTag, boolean][] = [
    ['again', reason === 'again'],
    ['money', effect === 'payment'],
    ['security', effect === 'security_setting' || effect === 'persistence'],
    ['after-web', tainted && reason === 'taint'],
    ['new-site', REACHES_SITE.has(effect) && taintSensitive],
    ['leaves-computer', leavesComputer && !isLocalCommand(action)],
    ['irreversible', !reversible],
    ['after-web', tainted],
    ['unattended', unattended],
  ];
  // The set keeps the first place of a repeated tag, so duplicates must go before the cut, or one
  // would use up a place.
  return [...new Set(tags.flatMap(([tag, holds]) => (holds ? tag : [])))].slice(0, BOT_MAX.cardTags);
}
