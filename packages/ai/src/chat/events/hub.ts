/*
 * Turns what the hub tells of a shell into changes to one conversation. A handler takes the
 * session and the event and returns just the fields that change, built as copies, so the session
 * passed in stays as it was. `planOf` finds the handler by event type and binds positions
 * afterwards, which is why `harness_head` has nothing to do here. The pill counter is the one
 * state kept between events.
 */
import type { KvBody } from '@lumivane/core/channels';
import { addAsk, isEmptyAnswer, openAnswer, withAsks, withAssistantMessage, withToolCall } from '../messages.ts';
import { applyToolOutput } from '../tool-calls.ts';
import type { ChatMessage, ChatSession, PlanEntry, PrivacyPill } from '../types.ts';
import type { EventKinds, Plan } from './kinds.ts';

/**
 * Counted in UTF-16 units from the end: 7990 held and 30 new make 8020, so the oldest 20 go.
 */
const LIVE_TAIL = 8000;

let pills = 0;
export const newPillKey = (): number => ++pills;

function mergePrivacyHit(
  pill: PrivacyPill | undefined,
  { hits, gate, source, msg, block }: Extract<KvBody, { type: 'privacy_hit' }>,
): PrivacyPill | undefined {
  // A hit without a gate must not replace a pill whose gate is still open, since `privacy_done`
  // finds that pill by its gate.
  if (hits.length === 0 || (!gate && pill?.gate)) return pill;
  const same = gate && pill?.gate === gate ? pill : undefined;
  // Rules are listed once, in order of first appearance: a, b and then hits b, c give a, b, c.
  const kinds = [...new Set([...(same?.kinds ?? []), ...hits.map(({ rule }) => rule)])];
  // The key, source and message of the first hit stay, and once one hit of a gate blocks, later
  // ones cannot lift it.
  if (same) return { ...same, kinds, block: same.block || block };
  return { source, kinds, msg, key: newPillKey(), ...(gate && { gate, block }) };
}

/** Changes the plan block of that id, which begins in the current answer when it is new. */
function withPlan({ messages }: ChatSession, id: string, update: (plan: PlanEntry) => Partial<PlanEntry>): Plan {
  const changed = ({ plans = [] }: ChatMessage) => {
    const all = plans.some((plan) => plan.id === id) ? plans : [...plans, { id, text: '', state: 'writing' as const }];
    return { plans: all.map((plan) => (plan.id === id ? { ...plan, ...update(plan) } : plan)) };
  };
  // The newest message with that plan wins, so a late `plan_state` reaches a plan in an earlier
  // answer. With none, the index is -1, `message` is undefined and the plan starts in the current
  // answer.
  const index = messages.findLastIndex(({ plans }) => plans?.some((plan) => plan.id === id));
  const message = messages[index];
  return {
    messages: message
      ? messages.with(index, { ...message, ...changed(message) })
      : withAssistantMessage(messages, changed),
  };
}

/** What only outside shells tell. Their positions are bound by `hubEventOnMessages`. */
export const hubKinds: EventKinds = {
  tool_out: {
    anyTime: ({ messages }, { id, text }) => ({
      messages: withToolCall(messages, id, (call) =>
        call.status === 'run'
          ? { ...call, kvr: { ...call.kvr, live: ((call.kvr?.live ?? '') + text).slice(-LIVE_TAIL) } }
          : call,
      ),
    }),
  },
  tool_media: {
    anyTime: ({ messages }, { id, media }) => ({
      messages: withToolCall(messages, id, (call) => {
        const shown = applyToolOutput(call, { media });
        // The file can be there while its command goes on.
        const live = call.status === 'run' ? call.kvr?.live : undefined;
        // Put back last, so the output so far survives whatever `applyToolOutput` does to `kvr`.
        // An empty string counts as output too.
        return live === undefined ? shown : { ...shown, kvr: { ...shown.kvr, live } };
      }),
    }),
  },
  tool_result: {
    anyTime: ({ messages }, { id, diff }) => ({
      messages: withToolCall(messages, id, (call) => applyToolOutput(call, { diff })),
    }),
  },
  steer_mode: {
    anyTime: ({ queued }, { id, mode }) => ({
      queued: queued.map((item) => (item.id === id ? { ...item, mode, promoting: undefined } : item)),
    }),
  },
  shell_turn: {
    inTurn({ messages }, { msg }) {
      const last = messages.at(-1);
      // An unfinished answer that already has content is reused only if no message is named; a
      // named one gets a new answer. `follow` lets `withFinalAnswer` drop that answer if it stays
      // empty.
      const isOpen = last?.unfinished && (!msg || isEmptyAnswer(last));
      return isOpen ? {} : { messages: [...messages, { ...openAnswer(), follow: true }] };
    },
  },
  bg_tasks: { anyTime: (_, { tasks }) => ({ bg: tasks.length > 0 ? tasks : undefined }) },

  plan_delta: { inTurn: (session, { id, text }) => withPlan(session, id, (plan) => ({ text: plan.text + text })) },
  plan: {
    inTurn: (session, { id, text, ask }) => withPlan(session, id, () => ({ text, state: ask ? 'asking' : 'ready' })),
  },
  plan_state: {
    // Without a level in the event the session's own is written back, so a plan's state alone
    // never clears it.
    anyTime: (session, { id, state, perm = session.perm }) => ({ ...withPlan(session, id, () => ({ state })), perm }),
  },
  ask_user: {
    inTurn: ({ messages }, { id, questions, title, detail, kind, async }) => ({
      messages: addAsk(messages, { id, questions, title, detail, kind, async }),
    }),
  },
  ask_done: {
    // Only a waiting card changes, so a second report cannot overwrite how it was settled.
    anyTime: ({ messages }, { id, state }) => ({
      messages: withAsks(messages, (ask) => ask.id === id && ask.status === 'wait', { status: state }),
    }),
  },

  harness_session: {
    // An empty id means no session and is stored as undefined. An unchanged id gives an empty
    // plan.
    anyTime: ({ harness }, { id }) =>
      harness && harness.session !== (id || undefined) ? { harness: { ...harness, session: id || undefined } } : {},
  },
  harness_head: { anyTime: () => ({}) },
  checkpoint: {
    anyTime: (_, { phase, ok, reason = 'git' }) => (phase === 'pre' ? { noCheckpoint: ok ? undefined : reason } : {}),
  },
  harness_ctx: {
    anyTime: ({ harnessCtx }, { used, window = harnessCtx?.window }) => ({ harnessCtx: { used, window } }),
  },
  harness_model: { anyTime: (_, { model }) => ({ actualModel: model }) },
  rate_limits: {
    // Replaced window by window: known a, b and new b, c give the old a, then the new b and c.
    anyTime: ({ limits: known = [] }, { limits }) => ({
      limits: [...known.filter(({ window }) => !limits.some((limit) => limit.window === window)), ...limits],
    }),
  },
  goal: { anyTime: (_, { goal }) => ({ goal: goal ?? undefined }) },
  shared_root: { anyTime: (_, { others }) => ({ sharedRoot: others }) },

  // What was found must not go to another provider for the sake of a title.
  privacy_hit: { anyTime: ({ privacy }, event) => ({ privacy: mergePrivacyHit(privacy, event), autoTitle: false }) },
  privacy_done: {
    inTurn({ privacy, messages }, { gate, choice, msg }) {
      // A queued message that this page never had must not cost the turn before it.
      const isShown = !msg || messages.some(({ cp }) => cp === msg);
      // `closeTurn` takes back the last question when this is set, so it must be false for a
      // message not found here.
      const turn = { withheld: choice !== 'send' && isShown };
      return privacy?.gate === gate ? { turn, privacy: undefined } : { turn };
    },
  },
  privacy_route: { inTurn: () => ({ turn: { routed: true } }) },
};
