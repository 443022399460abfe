/*
 * Answers the rules requests for the host's current library. Each handler narrows its untyped
 * parameters and hands them to the functions of rules.ts, which do the queueing, saving and
 * auditing. The requesting device goes along as the author of a change. Answers such as accept and
 * trust count only when they are exactly true, so a missing one turns rules away or resets the
 * book.
 */
import { BOT_MAX } from '@lumivane/core/bots';
import { recordOf } from '@lumivane/core/formats';
import type { RuleInput } from '../rules/index.ts';
import { currentLibrary } from './engine.ts';
import { HostError, idOf, textOf, textsOf } from './params.ts';
import type { Handlers } from './requests.ts';
import { acceptRules, readRuleText, removeRule, resolveSeal, rulesView, saveRule } from './rules.ts';

export const ruleRequests: Handlers = {
  async 'rules.get'(host) {
    const library = currentLibrary(host);
    // A host without a sets option leaves the key out of the answer.
    const sets = await host.options.sets?.(library.v);
    return { ...(await rulesView(library)), ...(sets && { sets }) };
  },

  'rules.read'(host, { text, list }) {
    if (list !== 'ask' && list !== 'allow') throw new HostError('invalid', 'list');
    return readRuleText(currentLibrary(host), textOf(text, 2 * BOT_MAX.ruleText), list);
  },

  'rules.upsert'(host, params, { device }) {
    const { id, list, text, match, bots, source } = recordOf(params.rule);
    if (list !== 'ask' && list !== 'allow') throw new HostError('invalid', 'list');
    if (match !== undefined && match !== null && typeof match !== 'object') throw new HostError('invalid', 'match');
    // Optional keys are spread in only when given, so that an absent id or bots stays absent. A
    // missing match becomes null, and a source other than the three known ones is dropped without
    // an error.
    const rule: RuleInput = {
      ...(id !== undefined && { id: idOf(id) }),
      list,
      text: textOf(text, 2 * BOT_MAX.ruleText),
      match: match ?? null,
      ...(bots !== undefined && { bots: textsOf(bots, 100) }),
      ...((source === 'card' || source === 'editor' || source === 'import') && { source }),
    };
    return saveRule(currentLibrary(host), rule, device);
  },

  'rules.accept': (host, { ids, accept }, { device }) =>
    acceptRules(currentLibrary(host), textsOf(ids, 200), accept === true, device),

  'rules.remove': (host, { id }, { device }) => removeRule(currentLibrary(host), idOf(id), device),

  'rules.resolveSeal': (host, { trust, rev }, { device }) =>
    resolveSeal(currentLibrary(host), trust === true, rev === undefined ? undefined : textOf(rev, 200), device),
};
