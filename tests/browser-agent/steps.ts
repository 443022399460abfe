/*
 * Starts the application with a test site and lets the test answer each model request by hand. Two
 * promises pass control back and forth: `asked` delivers what the model was last told, and `reply`
 * is what its open request waits for. A question must come first, since a tool call sent before
 * any request has nobody waiting for it.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { onTestFinished } from 'vitest';
import type { Environment } from '../harness/environment.ts';
import type { Reply } from '../harness/fake-model.ts';
import type { Files } from '../harness/index.ts';
import { SITE_HOSTS, startSite } from '../harness/site.ts';
import { renewedApplication } from '../harness/vitest/shared.ts';
import { say } from '../zarize/steps.ts';

export const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });

/**
 * Later entries win: the site's hosts override the given environment, and `more` overrides both.
 */
const onSites = (more?: Environment) =>
  renewedApplication(({ env }) => ({ env: { ...env, ...SITE_HOSTS, ...more }, language: 'en' }));
const renewed = onSites();

/** The application, a site, and an agent that the test steers call by call. With an environment it is one of its own. */
export async function startWithSite(
  pages: Parameters<typeof startSite>[0],
  { files, env }: { files?: Files; env?: Environment } = {},
) {
  let asked = Promise.withResolvers<string>();
  let reply = Promise.withResolvers<Reply>();
  let snapshot = '';
  const application = await (env ? onSites(env) : renewed)({ files });
  const { page, model } = application;
  if (env) onTestFinished(application.kill);
  // `reply` is renewed before `asked` resolves, so a test that wakes up answers this request and
  // not the one before. Texts without elements leave the older snapshot in place.
  model.always(({ last }) => {
    if (last.includes('Interactive elements')) snapshot = last;
    reply = Promise.withResolvers();
    asked.resolve(last);
    return reply.promise;
  });
  const site = await startSite(pages);
  if (!env) await page.setViewportSize({ width: 1400, height: 860 });

  /** Gives what the model is told next. */
  function after(step: () => unknown): Promise<string> {
    // Must come before the step, or the promise already resolved by the last request would return
    // its old text.
    asked = Promise.withResolvers();
    return Promise.all([asked.promise, step()]).then(([told]) => told);
  }
  const send = (tool: string, args: object) =>
    after(() => reply.resolve({ tools: [{ name: `browser_${tool}`, args }] }));

  /** A call that nobody may be asked about. */
  async function call(tool: string, args: object = {}): Promise<string> {
    let answer: string | undefined;
    const result = send(tool, args).then((told) => {
      answer = told;
      return told;
    });
    // Looks for a card every 200 ms, because a card would otherwise hold the result back until the
    // test times out. Comparing with undefined lets an empty answer end the loop too.
    while (answer === undefined) {
      await Promise.race([result, sleep(200)]);
      if (answer === undefined && (await button(page, 'Deny').isVisible()))
        throw new Error(
          `A card for ${JSON.stringify(args)}: ${await button(page, 'Deny').locator('../..').innerText()}`,
        );
    }
    return answer;
  }

  return {
    ...{ application, page, site, model, call },
    ask: (text: string) => after(() => say(page, text)),
    finish: (text: string) => reply.resolve({ text }),
    /** The number that the latest snapshot gives an element. */
    ref(name: string): number {
      // A line such as `[12] textbox "Bed"` gives 12, as parseInt stops at the bracket.
      const line = snapshot.split('\n').find((each) => /^\[\d/.test(each) && each.includes(`"${name}"`));
      if (!line) throw new Error(`No "${name}" in:\n${snapshot}`);
      return Number.parseInt(line.slice(1), 10);
    },
    /** A call that must show a card with this text, which gets this answer. */
    async carded(tool: string, args: object, text: string, answer: string, meanwhile?: () => Promise<unknown>) {
      const result = send(tool, args);
      // This also rejects after a card was answered, but the race has already taken it up, so no
      // unhandled rejection follows.
      const unasked = result.then((told) => Promise.reject(new Error(`No card for ${text}: ${told}`)));
      await Promise.race([button(page, 'Deny').waitFor(), unasked]);
      await page.getByText(text).last().waitFor();
      await meanwhile?.();
      await button(page, answer).click();
      return result;
    },
  };
}
