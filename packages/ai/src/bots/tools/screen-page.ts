import { PageHeld, type PagePort } from '../../guard/index.ts';
import type { BotScreen } from '../ports/index.ts';

/** A bot's screen, as its calls are judged by it. */
export function screenPage({ browser, control }: BotScreen): PagePort {
  /** What a person is doing there would be judged, not what the bot has read. */
  function checkFree(): void {
    if (control.holder() !== 'bot') throw new PageHeld();
  }
  return {
    async element(ref, tab) {
      checkFree();
      return browser.describe(ref, tab);
    },
    async focused(tab) {
      checkFree();
      return browser.focused(tab);
    },
    async tabPage(tab) {
      const page = await browser.page(tab);
      return page && { url: page.url, host: URL.parse(page.url)?.hostname ?? '' };
    },
  };
}
