/*
 * Tests the harness itself: which environment a launched program sees, how a failing step is
 * reported, and that two kinds of mistake in a window fail the test. The last two use `it.fails`,
 * so they pass only if the test inside them fails.
 */
import { expect, it, vi } from 'vitest';
import { createSandbox, launch, startApplication, step } from './index.ts';

it('lets nothing of the surrounding environment reach a program', async () => {
  vi.stubEnv('OPENAI_API_KEY', 'made-up');
  const sandbox = createSandbox();
  sandbox.write({ 'tell.mjs': 'console.log(JSON.stringify(process.env))' });
  const program = launch(sandbox, { main: sandbox.path('tell.mjs'), env: { GIVEN: 'yes' } });
  await program.ended();
  expect(JSON.parse(program.output())).toEqual({ ...sandbox.env, GIVEN: 'yes' });
  expect(program.output()).not.toContain('made-up');
});

it('says which step of a walk broke, and where', async () => {
  // `$&` stands for the whole match in a replacement string, so this text shows that the step
  // names are put in front without the message being changed.
  const broken = step('rewinds', () => step('undoes it', async () => expect('$&').toBe('two')));
  await expect(broken).rejects.toMatchObject({
    message: expect.stringMatching(/^rewinds: undoes it: expected '\$&'/),
    stack: expect.stringMatching(/^AssertionError: rewinds: undoes it: expected '\$&'.*harness\.test\.ts/s),
  });
});

// The page itself catches the rejection, so the failure has to come from the harness noticing the
// call.
it.fails('fails a test for a call whose argument is not of its type', { retry: 0 }, async () => {
  const app = await startApplication();
  await app.page.evaluate(() => window.kq.fs.list(5 as never).catch(() => {}));
});

it.fails('fails a test for an uncaught error in a later window', { retry: 0 }, async () => {
  const app = await startApplication();
  const second = await app.newWindow();
  // The wait begins before the error is planted, so the event cannot be missed. `void` keeps
  // `evaluate` from awaiting the rejected promise, which therefore stays unhandled.
  await Promise.all([second.waitForEvent('pageerror'), second.evaluate('void Promise.reject(new Error("planted"))')]);
});
