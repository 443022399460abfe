/*
 * Keeps which computer the bot settings are about and fetches answers from it. The choice lives in
 * a small store outside the components, so it outlasts the settings page; useHostAnswer turns a
 * request into an answer, an error and the means to ask again.
 */
import type { BotListEntry } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { createContext, useContext, useEffect, useState } from 'react';
import { create } from 'zustand';
import { useShallow } from 'zustand/react/shallow';
import { openSettings } from '../../frame/app/index.ts';
import { PickerRow, Row, Section } from '../../kit/controls/index.ts';
import { botErrorText, connectBots, connectOthers, LOCAL_HOST, useBotsStore } from '../store/index.ts';

const useChosen = create(() => ({ key: LOCAL_HOST }));

/** The computer that the settings are about: this one, until the user chooses another that is paired. */
export function useChosenComputer(): string {
  const { key } = useChosen();
  // A chosen computer that is no longer listed falls back to the local one.
  return useBotsStore(({ hosts }) => (key in hosts ? key : LOCAL_HOST));
}

/** Opens the settings of a computer's bots. */
export function openBotSettings(key: string): void {
  useChosen.setState({ key });
  openSettings('bots');
}

/** The same for what also shows outside the settings. */
export const SettingsHost = createContext(LOCAL_HOST);
export const useSettingsHost = (): string => useContext(SettingsHost);

/**
 * The filter builds a new array each time; useShallow compares the members, so that unrelated
 * store changes cause no render. Bots without a `via` entry are local.
 */
export const useBotsOf = (host: string): BotListEntry[] =>
  useBotsStore(
    useShallow(({ bots, via }) => Object.values(bots).filter(({ bot }) => (via[bot.id] ?? LOCAL_HOST) === host)),
  );

/** Shown once there is a choice. */
export function BotSettingsComputer() {
  const key = useChosenComputer();
  const hosts = useBotsStore((bots) => bots.hosts);
  useEffect(() => void connectOthers(), []);
  const others = Object.entries(hosts).filter(([id]) => id !== LOCAL_HOST);
  if (others.length === 0) return null;
  return (
    <Section>
      <PickerRow
        label={tx('这些设置属于')}
        value={key}
        options={[
          { value: LOCAL_HOST, label: tx('这台电脑') },
          ...others.map(([value, { name }]) => ({ value, label: name || tx('电脑') })),
        ]}
        onChange={(chosen) => useChosen.setState({ key: chosen })}
      />
    </Section>
  );
}

const PATIENCE = 12_000;

interface Found<Answer> {
  host: string;
  answer?: Answer;
  error?: string;
}

/** What a computer answers to `ask`, again after each of its `changes`. */
export function useHostAnswer<Answer>(host: string, ask: () => Promise<Answer>, changes = 0) {
  const [found, setFound] = useState<Found<Answer>>({ host });
  const [tries, setTries] = useState(0);
  const isAway = useBotsStore(({ hosts }) => host !== LOCAL_HOST && !hosts[host]?.online);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is asked follows from the rest
  useEffect(() => {
    if (isAway) return;
    let over = false;
    const finish = (next: Partial<Found<Answer>>) => {
      // The earlier answer stays during a new attempt or an error, but only for the same host.
      if (!over) setFound((old) => ({ ...(old.host === host && { answer: old.answer }), host, ...next }));
    };
    // The timeout only shows an error. The request goes on, and a late answer still replaces it.
    const timer = setTimeout(() => finish({ error: tx('连接超时，请重试') }), PATIENCE);
    void connectBots()
      .then(ask)
      .then(
        (answer) => finish({ answer, error: undefined }),
        (failure) => finish({ error: botErrorText(failure) }),
      )
      .finally(() => clearTimeout(timer));
    // Keeps a reply to an outdated question from overwriting the newer one.
    return () => {
      over = true;
      clearTimeout(timer);
    };
  }, [host, isAway, changes, tries]);
  // Right after a switch `found` still belongs to the former host, and its answer mustn't show for
  // the new one.
  const { answer, error }: Partial<Found<Answer>> = found.host === host ? found : {};
  return {
    answer: isAway ? undefined : answer,
    error: isAway ? tx('没有连着的电脑') : error,
    retry: () => setTries(tries + 1),
    // Puts in an answer that the caller already has, without asking again.
    change: (next: Answer) => setFound({ host, answer: next }),
  };
}

export function HostError({ error, retry }: { error?: string; retry: () => void }) {
  if (!error) return null;
  return (
    <Section>
      <Row label={<span role="alert">{error}</span>}>
        <button type="button" className="btn s" onClick={retry}>
          {tx('重试')}
        </button>
      </Row>
    </Section>
  );
}
