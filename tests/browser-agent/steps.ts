import type { Page } from 'playwright-core';
import { onTestFinished } from 'vitest';
import { type Reply, startFakeModel } from '../harness/fake-model.ts';
import { type Files, startApplication } from '../harness/index.ts';
import { SITE_HOSTS, startSite } from '../harness/site.ts';
import { say } from '../zarize/steps.ts';

export const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });

/** The application, a site, and an agent that the test steers call by call. */
export async function startWithSite(
  pages: Parameters<typeof startSite>[0],
  { files, env }: { files?: Files; env?: object } = {},
) {
  let asked = Promise.withResolvers<string>();
  let reply = Promise.withResolvers<Reply>();
  let snapshot = '';
  const model = await startFakeModel(({ last }) => {
    if (last.includes('Interactive elements')) snapshot = last;
    reply = Promise.withResolvers();
    asked.resolve(last);
    return reply.promise;
  });
  onTestFinished(() => model.close());
  const site = await startSite(pages);
  const { page } = await startApplication({ files, env: { ...model.env, ...SITE_HOSTS, ...env }, language: 'en' });
  if (!env) await page.setViewportSize({ width: 1400, height: 860 });

  /** Gives what the model is told next. */
  function after(step: () => unknown): Promise<string> {
    asked = Promise.withResolvers();
    return Promise.all([asked.promise, step()]).then(([told]) => told);
  }
  const call = (tool: string, args: object = {}) =>
    after(() => reply.resolve({ tools: [{ name: `browser_${tool}`, args }] }));

  return {
    ...{ page, site, model, call },
    ask: (text: string) => after(() => say(page, text)),
    finish: (text: string) => reply.resolve({ text }),
    /** The number that the latest snapshot gives an element. */
    ref(name: string): number {
      const line = snapshot.split('\n').find((each) => /^\[\d/.test(each) && each.includes(`"${name}"`));
      if (!line) throw new Error(`No "${name}" in:\n${snapshot}`);
      return Number.parseInt(line.slice(1), 10);
    },
    /** A call that must show a card with this text, which gets this answer. */
    async carded(tool: string, args: object, text: string, answer: string, meanwhile?: () => Promise<unknown>) {
      const result = call(tool, args);
      const unasked = result.then((told) => Promise.reject(new Error(`No card for ${text}: ${told}`)));
      await Promise.race([button(page, 'Deny').waitFor(), unasked]);
      await page.getByText(text).last().waitFor();
      await meanwhile?.();
      await button(page, answer).click();
      return result;
    },
  };
}
