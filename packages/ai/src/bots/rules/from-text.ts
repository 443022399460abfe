/*
 * Has a model translate a rule in the owner's words into a filter for tool calls. The sentence
 * goes out with the sets and bots it may mean, and the answer is used only after
 * `compileRuleMatch` has accepted it. Every other ending gives a null match with a reason, so
 * callers need no error handling of their own.
 */
import { BOT_MAX, type BotId, type RuleMatch } from '@lumivane/core/bots';
import type { ModelRef } from '@lumivane/core/channels';
import type { ModelPort } from '../ports/index.ts';
import { answerObject, charCount } from '../texts/index.ts';
import { EFFECTS } from './effects.ts';
import { compileRuleMatch, type RuleContext, type RuleList } from './match.ts';

const ANSWER_TOKENS = 1024;

/**
 * The effects are filled in from EFFECTS, so the prompt can't fall behind the names that rules
 * accept.
 */
const COMPILER = `You turn one sentence of a bot's owner into a filter for the bot's tool calls.
The user message is one JSON document. "list" says what the sentence is for:
ask: the bot must ask its owner before every call that the filter covers. Rather cover too much than too little.
allow: the bot may make the calls that the filter covers without asking. Cover exactly what the sentence says and nothing
more; a sentence that speaks only of a kind of action, with no site, command, path, collection, tool or server, allows too
much for a filter.

The filter is one JSON object with any of these keys, each a list. A call is covered when every key that is present holds,
and a key holds when one of its values does:
"effects": what the call does, of ${EFFECTS.join(', ')}
"hosts": names of sites, such as "example.com"
"commandPrefixes": shell commands, such as "git status": for ask how they begin, for allow the whole command
"paths": files and folders below the bot's work folder, with * and **
"sets": ids of the library's collections, from "sets"
"mcp": {"server": "…", "tool": "…"} for a tool of an outside server, "tool" being optional
"tools": exact names of tools, only when the sentence gives them
"triggers": "owner" for what the owner asks for in a chat, "routine" for routines, "handoff" for what other bots ask for
"bots": ids from "bots", only when the sentence names bots

Answer with the object and nothing else. Answer null when the sentence can't be said this way, for instance because it
depends on a person, an amount or a time.`;

export interface RuleReader extends RuleContext {
  models: Pick<ModelPort, 'pick' | 'resolve' | 'complete'>;
  model?: ModelRef;
  /** For sentences that name a bot. */
  names?: readonly { id: BotId; name: string }[];
  signal?: AbortSignal;
}

export type ReadRule =
  | { match: RuleMatch; bots?: BotId[] }
  /** Only the words count. */
  | { match: null; failed: 'unclear' | 'no-model' };

/** What a rule in the owner's own words covers. */
export async function ruleFromText(given: string, list: RuleList, reader: RuleReader): Promise<ReadRule> {
  // What remains in `known` is the context for compiling; `names` serve the prompt alone.
  const { models, model: wished, names = [], signal, ...known } = reader;
  const text = given.trim();
  const fail = (failed: 'unclear' | 'no-model') => ({ match: null, failed });
  if (!text || charCount(text) > BOT_MAX.ruleText) return fail('unclear');
  try {
    const ref = wished ?? (await models.pick('agent'));
    const model = ref && (await models.resolve(ref));
    if (!model) return fail('no-model');
    // As JSON the sentence stays a quoted value beside the lists, whatever quotes or line breaks
    // it holds.
    const prompt = JSON.stringify({ sentence: text, list, sets: known.sets ?? [], bots: names }, null, 1);
    const answer = await models.complete(model)(COMPILER, prompt, ANSWER_TOKENS, signal);
    if (answer.error || answer.stopReason === 'error' || answer.stopReason === 'aborted') return fail('no-model');
    // An answer that was cut off may lack keys, and each missing key would widen the filter.
    if (answer.stopReason === 'length') return fail('unclear');
    // What is partly wrong would be wider than the sentence.
    const compiled = compileRuleMatch(answerObject(answer.text), list, known, true);
    // An empty filter has no key that could fail and would cover every call, so it counts as
    // unclear.
    return compiled && Object.keys(compiled.match).length > 0 ? compiled : fail('unclear');
  } catch {
    // A call that throws, for instance on an abort, ends here as well and is reported like a
    // missing model.
    return fail('no-model');
  }
}
