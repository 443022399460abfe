import { AsyncLocalStorage } from 'node:async_hooks';
import { request } from 'node:http';
import { afterEach, expect, it, vi } from 'vitest';
import { createHookServer, deny, type HookHandler, NO_RESPONSE_REASON, withDeadline } from './hook.ts';

const hooks = createHookServer();
afterEach(hooks.stop);

const untilWithdrawn = (signal: AbortSignal) =>
  new Promise<ReturnType<typeof deny>>((resolve) => signal.addEventListener('abort', () => resolve(deny('withdrawn'))));

async function open(handler: HookHandler) {
  const url = hooks.url(await hooks.start());
  const { token, revoke } = hooks.register(handler);
  /** Gives the decision, or else the status. */
  const post = ({ body = '{}', headers = {}, ...options } = {}) =>
    new Promise((resolve) => {
      const all = { method: 'POST', headers: { authorization: `Bearer ${token}`, ...headers }, ...options };
      const sent = request(url, all, async (response) => {
        const text = Buffer.concat(await response.toArray()).toString();
        resolve(response.statusCode === 200 ? JSON.parse(text).hookSpecificOutput : response.statusCode);
      });
      sent.on('error', () => resolve('reset')).end(body);
    });
  return { post, revoke };
}

it.each<[object, unknown[]]>([
  [{ method: 'PUT' }, [404]],
  [{ path: '/corvash/claude/pre-tool-use?a' }, [404]],
  [{ headers: { host: 'localhost' } }, [403]],
  [{ headers: { origin: '' } }, [403]],
  [{ headers: { authorization: `Bearer ${'0'.repeat(64)}` } }, [403]],
  [{ headers: { authorization: '' } }, [403]],
  [{ body: '{bad' }, [400]],
  [{ body: `{"a":"${'a'.repeat(2.1 * 2 ** 20)}"}` }, [413, 'reset']],
])('lets no foreign or malformed request reach a turn (%#)', async (options, outcomes) => {
  const handler = vi.fn();
  const { post } = await open(handler);
  expect(outcomes).toContain(await post(options));
  expect(handler).not.toHaveBeenCalled();
});

it('denies when the handler fails, and keeps long Chinese text whole', async () => {
  const { post } = await open(({ tool_input }) => Promise.reject(new Error(String(tool_input))));
  const text = '拒'.repeat(200_000);
  expect(await post({ body: JSON.stringify({ tool_input: text }) })).toEqual({
    hookEventName: 'PreToolUse',
    permissionDecision: 'deny',
    permissionDecisionReason: text,
  });
});

it('withdraws what waits when its token is revoked, and takes the token no more', async () => {
  const { post, revoke } = await open((_, signal) => {
    setImmediate(revoke);
    return untilWithdrawn(signal);
  });
  expect([await post(), await post()]).toMatchObject([{ permissionDecisionReason: 'withdrawn' }, 403]);
});

it('says at the deadline that the user did not respond, and withdraws the card', async () => {
  const card = vi.fn(untilWithdrawn);
  expect(await withDeadline(card, new AbortController().signal, 5)).toEqual(deny(NO_RESPONSE_REASON));
  expect(card.mock.calls[0]![0].aborted).toBe(true);
});

it('decides as part of the turn that a call belongs to, not of the one that came first', async () => {
  const turn = new AsyncLocalStorage<string>();
  await turn.run('first', hooks.start);
  const { post } = await turn.run('second', () => open(async () => deny(String(turn.getStore()))));
  expect(await post()).toMatchObject({ permissionDecisionReason: 'second' });
});
