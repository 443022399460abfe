// A main program for tests: a bot's screen that its owner holds when the program ends.
import { quit, setFolder, setSwitches } from '@lumivane/runtime';
import { createBotScreens } from '../../src/main/bots/screens/index.ts';
import { startSmallApplication } from '../harness/runtime.ts';
import { SITE_HOSTS } from '../harness/site.ts';

/**
 * The third argument picks the half that runs. With a secret the program fills it in and lets a
 * person take over; without one it expects the screen that an earlier run left in the same folder.
 */
const [folder, url, secret] = process.argv.slice(2) as [string, string, string?];
/**
 * One line per event, a name followed by JSON, so the test that launched the program can wait for
 * text such as `held {`.
 */
const say = (name: string, value: unknown) => console.log(`${name} ${JSON.stringify(value)}`);
process.on('SIGTERM', quit);
setFolder('userData', folder);
setSwitches({ hostRules: SITE_HOSTS.KQ_TEST_HOST_RULES });
await startSmallApplication('', folder);
const screens = createBotScreens({ ownFolder: () => folder });
screens.onState(({ holder }) => say('holder', holder));

if (secret) {
  const { browser, control, state } = await screens.open('bot');
  await browser.open(url);
  const expect = { ...(await browser.describe(1)), url: (await browser.page())!.url };
  await browser.fillSecret!(1, secret, { expect, submit: true, signal: new AbortController().signal });
  // Comes before the takeover, because a read during it would wait for the person.
  say('read', (await browser.read()).text);
  await control.take({ device: 'here', client: 'window', name: 'Ada' });
  say('held', state());
} else {
  const screen = screens.get('bot')!;
  say('restored', screen.state());
  const read = screen.browser.read();
  // The read is started once and raced against one second. Since it loses, `waits` is printed, and
  // the same pending read is awaited again after the release.
  const first = await Promise.race([read, new Promise((resolve) => setTimeout(resolve, 1000, 'waits'))]);
  say('bot', first);
  await screen.control.release();
  say('read', (await read).text);
}
