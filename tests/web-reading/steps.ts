import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { ModelRequest } from '../harness/fake-model.ts';
import type { Files } from '../harness/index.ts';
import { SITE_HOSTS, type Site } from '../harness/site.ts';
import { renewedApplication } from '../harness/vitest/shared.ts';

export const soon = <T>(read: () => T) => expect.poll(read, { timeout: 30_000 });
export const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true });

const segmentsOf = ({ last }: ModelRequest) => [...last.matchAll(/<s id="(\d+)">(.*?)<\/s>/gs)];

const renewed = renewedApplication(({ env }) => ({ env: { ...env, ...SITE_HOSTS } }));

/** The application with a model whose translation of a text is 译 and the text, with some markup of its own. */
export async function startTranslator(files?: Files) {
  const { page, model } = await renewed({ files });
  model.always((request) =>
    segmentsOf(request)
      .map(([, id, text]) => `<s id="${id}">译${text} <img src=/injected></s>`)
      .join('\n'),
  );
  return { page, model, asked: () => model.requests.flatMap(segmentsOf).map(([, , text]) => text) };
}

/** Where an element of the shown page is in the window, once the page has taken the view's size. */
export async function boxIn(page: Page, site: Site, path: string, selector: string) {
  const screen = page.locator('.guest-screen');
  await soon(async () =>
    Math.abs((await screen.boundingBox())!.width - (await site.run<number>(path, 'innerWidth'))),
  ).toBeLessThan(2);
  const view = (await screen.boundingBox())!;
  const box = await site.run<DOMRect>(path, `document.querySelector('${selector}').getBoundingClientRect()`);
  return { left: view.x + box.left, right: view.x + box.right, top: view.y + box.top, bottom: view.y + box.bottom };
}
