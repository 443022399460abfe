/*
 * Runs both wrappers around the real permission engine, in a sandbox project that is opened
 * through a link. Each call passes `denyGuard`, then `planGate`, then a spy on the engine's
 * `check`, so a test can tell a refusal made before the engine from a card the engine asked for.
 * The cards get one fixed answer, and they and the privacy events are collected for the
 * assertions.
 */
import { symlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { type CardAnswer, createPermGuard, NO_RULES } from '@lumivane/ai/guard';
import type { KvEvent, PermMode } from '@lumivane/core/channels';
import { expect, it, vi } from 'vitest';
import { createSandbox } from '../../../../tests/harness/index.ts';
import type { GateCard } from '../adapter/index.ts';
import { DeniedWithReason, denyGuard, isSecretRel, planGate, touchesProtected } from './index.ts';

/** Both wrappers around the real engine. */
function guarded(mode: PermMode, decision: CardAnswer = 'allow', block = false) {
  const box = createSandbox();
  box.write({ 'project/.env': 'A=1', 'project/a.ts': '' });
  symlinkSync(box.path('project'), box.path('link'));
  // The name looks harmless, but the path is made real before it is judged, so reading it counts
  // as reading `.env`.
  symlinkSync('.env', box.path('project/innocent'));
  // The target does not exist yet and lies outside the project, so a write through this link would
  // create a file there.
  symlinkSync('../outside.txt', box.path('project/dangling'));
  const cards: GateCard[] = [];
  const events: KvEvent[] = [];
  const engine = createPermGuard({
    ...{
      windows: false,
      perm: () => ({ mode }),
      rules: () => NO_RULES,
      addRule() {},
      log() {},
      complete: async () => '',
    },
    async ask(_, card) {
      cards.push(card);
      return decision;
    },
  });
  // The spy still calls the engine, so the verdicts stay real while calls and arguments are
  // recorded.
  const inner = vi.fn(engine.check);
  const gate = planGate({ check: inner, getPerm: () => mode }, box.path('link'));
  const check = denyGuard(
    gate,
    (event) => events.push(event),
    () => block,
  );
  // A command travels under `command`, the subject of any other tool under `path`; an empty path
  // is not resolved.
  const call = (tool: string, subject = '', signal?: AbortSignal) =>
    check(
      'a',
      { tool, input: { [tool === 'bash' ? 'command' : 'path']: subject } },
      { tool, title: '', detail: '' },
      signal,
    );
  return { box, cards, events, inner, call };
}

// The last column tells what the user meets: nothing, an ordinary card, a card marked `hard`
// because a secret is touched, or a refusal without any card. Cards are answered with `allow`
// here, so a rejection can only come from the plan level.
it.each<[PermMode, string, string, 'passes' | 'card' | 'hard card' | 'refused']>([
  ['plan', 'read_file', 'a.ts', 'passes'],
  ['plan', 'bash', 'ls -la', 'passes'],
  ['plan', 'write_file', 'a.ts', 'refused'],
  ['plan', 'bash', 'echo x > f', 'refused'],
  ['plan', 'bash', 'extra permissions: {}', 'refused'],
  ['plan', 'mcp__x__y', '', 'refused'],
  ['plan', 'read_file', '.env', 'hard card'],
  ['manual', 'bash', 'echo x > f', 'card'],
  ['edits', 'write_file', 'new/b.ts', 'passes'],
  ['edits', 'write_file', 'dangling', 'card'],
  ['edits', 'bash', 'cat .env', 'hard card'],
  ['edits', 'bash', 'touch .mcp.json', 'hard card'],
  ['auto', 'read_file', 'innocent', 'hard card'],
  ['bypass', 'read_file', '.env', 'passes'],
])('at %s, %s of "%s": %s', async (mode, tool, subject, expected) => {
  const { call, cards, inner } = guarded(mode);
  // A permitted call resolves to undefined and a rejected one becomes its error text, so a truthy
  // value means refused.
  const refusal = await call(tool, subject).catch(String);
  const card = cards[0] && (cards[0].hard ? 'hard card' : 'card');
  expect(refusal ? 'refused' : (card ?? 'passes')).toBe(expected);
  // The plan refusal is thrown before the engine is reached; otherwise the engine is asked exactly
  // once.
  expect(inner).toHaveBeenCalledTimes(refusal ? 0 : 1);
});

it('does not take a path in the home folder for one of the project', async () => {
  const { call, inner, box } = guarded('edits');
  await call('write_file', '~/notes.txt');
  // The arguments are chat, call, card, signal and options. Had `~` been joined to the root, the
  // path would seem to lie in the project; the root in the options is the real folder, not the
  // link.
  const [, { input }, , , options] = inner.mock.lastCall!;
  expect([input.path, options]).toEqual([join(homedir(), 'notes.txt'), { root: box.path('project') }]);
});

it('finds protected paths among the words of a command', () => {
  // The bar separates the sample commands, so none can contain a pipe itself. In the last one
  // `$FOO` is not expanded; the word `FOO=.env` gives it away by the part behind the equals sign.
  const touching = `cp x .git/config|mv a "/p/.claude/settings.json"|cat ~/.ssh/id_rsa|head -n 3 "/proj/.env.local"
    |openssl x509 -in cert.pem|echo hi>.env|cat $HOME/.aws/credentials|ls ~/.aws|cat .e*|cat *.pem|cat id_*
    |git show HEAD:.env|tool --file=.env|FOO=.env cat $FOO`;
  const harmless = 'ls -la src|echo hi > out.txt|cat .env.example|git status|ls *|ls *.*|cat *.md|tool --file=a.txt';
  // Filtering for the wrong verdicts makes a failure print the very commands that were misjudged.
  expect(touching.split('|').filter((command) => !touchesProtected(command, '/proj'))).toEqual([]);
  expect(harmless.split('|').filter((command) => touchesProtected(command, '/proj'))).toEqual([]);
  // The root lies inside `.docker`, yet `.` and `src` are not secret, because paths within the
  // root are judged relative to it. The last path is outside and is judged as a whole.
  const paths = ['.', 'src', '.config/other', '.config/gcloud', '/Users/me/.gnupg/'];
  expect(paths.filter((path) => isSecretRel(path, '/Users/me/.docker/proj'))).toEqual(paths.slice(3));
});

it('tells the reason of a denial with that denial alone', async () => {
  const refusalOf = (answer: CardAnswer, signal?: AbortSignal) =>
    guarded('manual', answer)
      .call('bash', 'rm a', signal)
      .catch((error) => error);
  const [explained, plain] = [await refusalOf({ reason: 'use trash' }), await refusalOf('deny')];
  // The message is the engine's plain refusal, a line break and the note, so the text of a denial
  // without a reason serves as the expected first part.
  expect(explained).toMatchObject({ reason: 'use trash', message: `${plain.message}\n${explained.note}` });
  expect([plain.message, plain instanceof DeniedWithReason]).toEqual(['用户拒绝了这个操作', false]);
  // With the signal already aborted the error is passed on as it came, even though the answer
  // carries a reason.
  expect(await refusalOf({ reason: 'use trash' }, AbortSignal.abort())).not.toBeInstanceOf(DeniedWithReason);
});

it.each([false, true])('reports a secret in a reason, and withholds it when blocking is %s', async (block) => {
  const key = `sk-${'a1'.repeat(12)}`;
  const { call, events } = guarded('manual', { reason: key }, block);
  const { message, reason, withheld } = await call('bash', 'rm a').catch((error) => error);
  // When blocking, the key must be missing from the message as well as from `reason`; otherwise
  // the model gets it unchanged.
  expect([message.includes(key), reason, withheld]).toEqual([!block, block ? '' : key, block]);
  // The hit is reported in both cases, whether or not the reason was withheld.
  expect(events).toMatchObject([{ source: 'deny_reason', hits: [{ rule: 'api_key' }] }]);
});
