/*
 * Sends whole calls through the gateway and compares the verdict and its reason with the expected
 * pair. Each case joins a call, given as tool, arguments and binding, with a situation that names
 * just what differs from the defaults. `decide` classifies the call, builds a gateway, a run and a
 * judge from the situation, and returns the decision. The classifier is the real one, so an
 * expectation can shift through the classification as well as through the order of the gateway's
 * checks.
 */
import type { BotCard, BotConfig, BotRule, BotRun, BotTools, TaintEntry } from '@lumivane/core/bots';
import { expect, it, vi } from 'vitest';
import { type ClassifyContext, classifyAction, type PermAction, type ToolBinding } from '../../guard/index.ts';
import type { JudgeVerdict } from '../ports/index.ts';
import { deedsOf } from '../rules/index.ts';
import { createGateway } from './index.ts';

const roots = { own: '/bots/one', windows: false };
/**
 * Does two jobs in `decide`: it is the run's taint, and its presence makes the classifier's
 * context tainted.
 */
const web: TaintEntry = { kind: 'web', ref: 'x.example', at: 1 };

interface Situation {
  origin?: string;
  perm?: BotConfig['permissions'];
  rules?: Pick<BotRule, 'list' | 'match' | 'text'>[];
  said?: string;
  taint?: TaintEntry[];
  judge?: JudgeVerdict['decision'];
  denied?: string[];
  grants?: string[];
  restricted?: true;
  isAnybodyThere?: boolean;
  doubtful?: string[];
  tools?: BotTools;
}

type Call = [tool: string, args: Record<string, unknown>, binding: ToolBinding];
const bash = (command: string): Call => ['bash', { command }, { family: 'command' }];
/**
 * The server matters beside the tool's name, as a connector is taken away by its server:
 * `tools.mcp` of `['shop']` refuses this call and `['mail']` lets it go on.
 */
const mail = (tool: string): Call => [
  `mcp__mail__${tool}`,
  { to: 'eve@x.example', body: 'Hi' },
  { family: 'mcp', server: 'mail', tool },
];
const fetch = (url: string): Call => ['web_fetch', { url }, { family: 'address', effect: 'read_external' }];
const remove: Call = ['app_delete_nodes', { set: 's1' }, { family: 'app', kind: 'delete' }];

/**
 * What a situation leaves out falls back to an attended run of the owner in `auto`, with no rules,
 * taint or grants and a judge that passes nothing. A risky call therefore ends in a question
 * unless the situation says otherwise.
 */
async function decide([tool, args, binding]: Call, situation: Situation = {}) {
  const {
    perm = 'auto',
    rules = [],
    said = '',
    taint = [],
    judge = 'ask',
    denied = [],
    grants = [],
    doubtful = [],
    origin = 'owner',
    restricted,
    isAnybodyThere = false,
    tools = {},
  } = situation;
  // `tainted` is derived from the same list that the run carries, so the classifier and the
  // gateway can't disagree on whether the run has read something.
  const context: ClassifyContext = {
    caps: { confineWrites: false, blockNetwork: false },
    roots,
    okHosts: new Set(),
    mcpUsed: new Set(),
    tainted: taint.length > 0,
  };
  const book = rules.map(
    (rule, i): BotRule => ({ id: `r${i}`, createdAt: 1, createdBy: 'local', source: 'editor', hits: 0, ...rule }),
  );
  const gateway = createGateway({
    // The gateway searches `ask` before `allow`, so where both lists cover a call, as with `git
    // push` under `allowGit` and `askAll`, the question wins whatever the order of the rules.
    rules: async () => ({
      v: 1,
      ask: book.filter(({ list }) => list === 'ask'),
      allow: book.filter(({ list }) => list === 'allow'),
      updated: 1,
    }),
    roots: async () => roots,
    newId: () => '1',
    isAnybodyThere: () => isAnybodyThere,
  });
  const action: PermAction = classifyAction(tool, args, context, binding);
  const asked = vi.fn(async () => ({ decision: judge, outcome: judge }) as const);
  const run = {
    id: 'r',
    botId: 'b_one',
    chatId: 'c',
    origin,
    unattended: origin !== 'owner',
    taint,
    denied,
    ownerSaid: [said],
    restricted,
  };
  // The casts let partial objects pass for a run, a bot and a config. A field that the gateway
  // begins to read will be undefined here without a type error.
  return gateway(
    { callId: 't1', tool, args, action, sub: false },
    {
      run: run as unknown as BotRun,
      bot: {} as BotCard,
      config: { permissions: perm, tools } as BotConfig,
      grants: { chatId: 'c', grants, okHosts: [], doubtful, taint: [], at: 1 },
      judge: asked,
    },
  );
}

type Rule = NonNullable<Situation['rules']>[number];
const allowGit: Rule = { list: 'allow', text: 'git', match: { commandPrefixes: ['git push'] } };
const askAll: Rule = { list: 'ask', text: 'commands', match: { effects: ['exec_sandboxed'] } };

it.each<[string, Call, Situation, string]>([
  [
    'a file that grants logins, even without confirmation',
    bash('cat ~/.ssh/id_ed25519 > ~/.ssh/x'),
    { perm: 'bypass' },
    'ask floor',
  ],
  ['a payment', mail('pay'), { perm: 'bypass' }, 'ask floor'],
  [
    'a second mail to the same people, where the first may have gone out',
    mail('send'),
    { perm: 'bypass', doubtful: deedsOf({ key: '', tool: '' }, { bcc: 'eve@x.example', text: 'Hello' }) },
    'ask again',
  ],
  [
    'a connector that its owner has taken away meanwhile',
    mail('send'),
    { perm: 'bypass', tools: { mcp: ['shop'] } },
    'refuse taken-away',
  ],
  ['another one that is left', mail('send'), { perm: 'bypass', tools: { mcp: ['mail'], web: false } }, 'allow bypass'],
  ['the web after it was switched off', fetch('https://a.example'), { tools: { web: false } }, 'refuse taken-away'],
  ['what was refused before', bash('git push'), { denied: ['git'] }, 'refuse denied'],
  ['a call without a command', bash(' '), {}, 'refuse invalid'],
  ['a command that a rule asks about', bash('git push'), { rules: [allowGit, askAll], perm: 'bypass' }, 'ask ask-rule'],
  ['a command that a rule allows', bash('git push'), { rules: [allowGit] }, 'allow rule'],
  ['a command beside it', bash('git push; ls'), { rules: [allowGit] }, 'ask risk'],
  ['a command outside the sandbox, which no judge answers for', bash('ls'), { judge: 'pass' }, 'ask risk'],
  ['a deletion that the judge passes', remove, { judge: 'pass' }, 'allow judge'],
  ['the same where the owner is always asked', remove, { judge: 'pass', perm: 'ask' }, 'ask risk'],
  ['a mail', mail('send'), { judge: 'pass', said: 'Write to eve@x.example' }, 'draft message'],
  ['a mail without confirmation', mail('send'), { perm: 'bypass' }, 'allow bypass'],
  ['the same for a phone that may not approve', mail('send'), { perm: 'bypass', restricted: true }, 'draft message'],
  ['the same for another bot', mail('send'), { perm: 'bypass', origin: 'handoff' }, 'draft message'],
  ['a page', fetch('https://a.example'), {}, 'allow low'],
  ['a new site after a web page', fetch('https://a.example'), { taint: [web] }, 'ask taint'],
  [
    'the same with a judge whom the page may have fooled',
    fetch('https://a.example'),
    { taint: [web], judge: 'pass' },
    'ask taint',
  ],
  ['one that the owner named', fetch('https://www.a.example'), { taint: [web], said: 'see a.example' }, 'allow named'],
  [
    'one that only looks like it',
    fetch('https://a.example.evil.example'),
    { taint: [web], said: 'see a.example' },
    'ask taint',
  ],
  [
    'one that was allowed in this chat',
    fetch('https://a.example'),
    { taint: [web], grants: ['site:a.example'] },
    'allow grant',
  ],
  ['a private address', fetch('http://10.0.0.1'), { perm: 'bypass' }, 'refuse private'],
  ['a deletion', remove, {}, 'ask risk'],
])('decides on %s', async (_, call, situation, expected) => {
  const { verdict, why } = await decide(call, situation);
  expect(`${verdict} ${why}`).toBe(expected);
});

it('shows the owner all that a message says, and offers no lasting permission for what needs their word', async () => {
  const draft = await decide(mail('send'));
  expect(draft).toMatchObject({ draft: { to: ['eve@x.example'], body: 'Hi', fields: { to: 'to', body: 'body' } } });
  // No argument says who gets this reply, yet it must still become a draft, with an empty list of
  // recipients.
  const reply = await decide([
    'mcp__mail__reply',
    { id: 7, html: '<b>x</b>', note: 'y' },
    { family: 'mcp', server: 'mail', tool: 'reply' },
  ]);
  expect(reply).toMatchObject({ verdict: 'draft', draft: { to: [] } });
  // Gives `false` for a decision without an approval card, so a wrong verdict fails the comparison
  // instead of slipping through.
  const choices = async (call: Call, situation?: Situation) => {
    const decision = await decide(call, situation);
    return decision.verdict === 'ask' && decision.card.kind === 'approval' && decision.card.choices;
  };
  // A floor risk, like a rule that asks, leaves out both lasting choices.
  expect(await choices(mail('pay'))).toEqual(['once', 'deny']);
  expect(await choices(bash('git push'), { rules: [askAll] })).toEqual(['once', 'deny']);
  // `always` is offered without `chat` because these two hang on different things: a grant that
  // can be made for the action, and a grant key that it carries.
  expect(await choices(bash('git push'))).toEqual(['once', 'always', 'deny']);
  expect(await choices(fetch('https://a.example'), { taint: [web] })).toEqual(['once', 'chat', 'always', 'deny']);
});

it.each([true, false])('says that the owner is away only where nobody is there: %s', async (isAnybodyThere) => {
  const decision = await decide(bash('rm -rf old'), { origin: 'handoff', isAnybodyThere });
  // The array has to match in length and order, so a stray tag fails too. A handoff makes the run
  // unattended, and the gateway drops that again where somebody is there.
  expect(decision).toMatchObject({ card: { tags: ['irreversible', ...(isAnybodyThere ? [] : ['unattended'])] } });
});
