/*
 * Drives the application with a scripted model, and checks both what the page shows and what the
 * model was sent. The first test follows a skill from the slash menu into the requests, then
 * switches it off. The second lets a fetched page redirect to another private host, and checks
 * that the permission given for the first address does not cover it.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, it, onTestFinished } from 'vitest';
import { renewedApplication } from '../harness/vitest/shared.ts';
import { answered, composer, openZarize, say } from '../zarize/steps.ts';

const renewed = renewedApplication(({ env }) => ({ env, language: 'en' }));

it('offers a skill in the slash menu and to the model, until it is switched off', async () => {
  const files = { 'home/.claude/skills/tidy/SKILL.md': '---\ndescription: Tidies a desk\n---\nStack the papers.' };
  const { page, model } = await renewed({ files });
  await openZarize(page);
  await composer(page).fill('/ti');
  await page.getByRole('option', { name: /Tidies a desk/ }).click();
  // Replies are used up in order: the tool call and "Stacked." belong to the first message,
  // "Plain." to the one sent after the skill is off.
  model.reply({ tools: [{ name: 'skill', args: { name: 'tidy' } }] }, 'Stacked.', 'Plain.');
  // Typing adds to what the chosen option left in the composer, where fill would replace it.
  await composer(page).pressSequentially('gently');
  await composer(page).press('Enter');
  await answered(page, 'Stacked.');
  expect((await model.request(0)).last).toContain('The user adds: gently\n\n<skill name="tidy">\nStack the papers.');
  // The second request ends with the result of the tool call.
  expect((await model.request(1)).last).toBe('<skill name="tidy">\nStack the papers.\n</skill>');
  expect(await page.locator('.user-message').innerText()).toBe('/tidy gently');

  await say(page, '/permissions');
  await page.getByRole('switch', { name: /Tidies a desk/ }).uncheck();
  await page.keyboard.press('Escape');
  await say(page, '/tidy again');
  // Requests 0 and 1 were the first turn, so 2 is the one after the switch.
  const { last, tools } = await model.request(2);
  expect([last, tools.includes('skill')]).toEqual(['/tidy again', false]);
});

it('asks again when a page redirects to another private address', async () => {
  const paths: unknown[] = [];
  // The handler may use port, declared further down, because no request arrives before the server
  // listens.
  const server = createServer(({ url }, reply) => {
    paths.push(url);
    reply.writeHead(302, { location: `http://localhost:${port}/admin` }).end();
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => server.close().closeAllConnections());
  const { port } = server.address() as AddressInfo;

  const { page, model } = await renewed();
  await openZarize(page);
  model.reply({ tools: [{ name: 'web_fetch', args: { url: `http://127.0.0.1:${port}/` } }] }, 'Left alone.');
  await say(page, 'Read it');
  await page.getByRole('button', { name: 'Allow', exact: true }).click();
  await page.getByText(`→ http://localhost:${port}/admin`).waitFor();
  await page.getByRole('button', { name: 'Deny', exact: true }).click();
  await answered(page, 'Left alone.');
  // The redirect leads to the same port, so following it would have added "/admin".
  expect(paths).toEqual(['/']);
});
