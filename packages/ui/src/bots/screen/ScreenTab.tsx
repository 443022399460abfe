/*
 * Shows a bot's screen in the side panel: a thumbnail with its buttons, and below it the list of
 * open tabs. Clicking the thumbnail or taking the screen over leads to the large view through
 * `openScreenView`. `useHoldFlag` supplies the label that tells who is working on the screen.
 */
import type { BotListEntry } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { Globe } from 'lucide-react';
import { isHeldHere, useBotsStore } from '../store/index.ts';
import { openScreenView } from '../watching.ts';
import { ScreenActions } from './ScreenActions.tsx';
import { ScreenThumb } from './ScreenThumb.tsx';
import './screen.css';

const shortAddress = (url: string): string => {
  // `URL.parse` gives null for what it can't read, and then the text comes back whole, as does an
  // address without a host such as `about:blank`. Otherwise host and path remain: a query is
  // dropped, and so is a lone slash.
  const { host, pathname } = URL.parse(url) ?? {};
  return host ? `${host}${pathname === '/' ? '' : pathname}` : url;
};

/**
 * Undefined while the bot holds its own screen or has no screen state, so no flag shows then.
 */
export function useHoldFlag(botId: string): string | undefined {
  return useBotsStore((bots) => {
    const state = bots.screens[botId];
    if ((state?.holder ?? 'bot') === 'bot') return undefined;
    return isHeldHere(bots, state) ? tx('你在操作') : tx('在别处操作');
  });
}

/** A bot's screen in its side panel: small, with its tabs. */
export function ScreenTab({ entry }: { entry: BotListEntry }) {
  const { id, name } = entry.bot;
  const state = useBotsStore(({ screens }) => screens[id]);
  const open = () => openScreenView(id);
  const { tabs = [], active } = state ?? {};
  return (
    <>
      <figure className="screen-figure">
        <ScreenThumb botId={id} onOpen={open} flag={useHoldFlag(id)} />
        <figcaption>
          <span>{tx('{name}的屏幕', { name })}</span>
          <ScreenActions entry={entry} onTaken={open} />
        </figcaption>
      </figure>
      {tabs.length > 0 && (
        <section className="bot-block">
          <header>
            <h3>{tx('标签页')}</h3>
          </header>
          <ul className="screen-tabs">
            {tabs.map((tab) => (
              <li key={tab.id} title={tab.url} aria-current={tab.id === active || undefined}>
                <Globe size={15} aria-hidden />
                <span>{tab.url ? tab.title || shortAddress(tab.url) : tx('空白页')}</span>
                {tab.url && tab.title && <small>{shortAddress(tab.url)}</small>}
              </li>
            ))}
          </ul>
        </section>
      )}
    </>
  );
}
