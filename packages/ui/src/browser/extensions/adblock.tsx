/*
 * Shows the ad blocker's switch and the state of its rules in two forms, a settings row and a menu
 * item, which share one store. `toggle` and `update` both go through `work`: it sets the busy
 * text, waits for the bridge, reads the state back and then clears the text. Until the first
 * answer the store assumes that blocking is on and ready.
 */
import type { Api } from '@lumivane/core/capabilities';
import type { AdblockState } from '@lumivane/core/channels';
import { langTag, tx } from '@lumivane/core/i18n';
import { RefreshCw, Shield } from 'lucide-react';
import { useEffect } from 'react';
import { create } from 'zustand';
import { useAppStore } from '../../frame/app/index.ts';
import { IconButton, Row, Section } from '../../kit/controls/index.ts';
import { orSay, Spinner, Switch, say } from '../controls/index.ts';
import { phoneAdblock, useAdblockWork } from '../phone-adblock/index.ts';

const useStore = create<AdblockState & { busy?: string }>(() => ({ on: true, ready: true }));

/**
 * Platforms without the extensions' ad blocker use the phone's, which has to answer the same
 * calls. The platform itself must be set before the first call.
 */
const bridge = (): Api['extensions']['adblock'] => useAppStore.getState().platform!.extensions?.adblock ?? phoneAdblock;
const refresh = () => orSay(bridge().get().then(useStore.setState));

/**
 * `refresh` merges the bridge's answer into the store and so replaces the `on` that `toggle` had
 * set in advance. Clearing `busy` comes last, so the spinner stays until the new state is in.
 */
async function work(busy: string | undefined, request: Promise<unknown>): Promise<void> {
  useStore.setState({ busy });
  await orSay(request);
  await refresh();
  useStore.setState({ busy: undefined });
}

function toggle(on: boolean): void {
  useStore.setState({ on });
  void work(on ? tx('正在准备规则…') : undefined, bridge().set(on));
}

function update(): void {
  const updated = bridge().update();
  void work(
    tx('正在更新规则…'),
    updated.then(() => say(tx('广告规则已更新'))),
  );
}

function useAdblock() {
  const { busy } = useAdblockWork();
  // Reads the state on mount and again when the phone's work ends; while that work runs, the read
  // is skipped.
  useEffect(() => void (busy || refresh()), [busy]);
  const state = useStore();
  return { ...state, busy: busy ?? state.busy };
}

export function AdblockRow() {
  const { on, busy, updatedAt } = useAdblock();
  const day = updatedAt && new Date(updatedAt).toLocaleDateString(langTag(), { month: 'numeric', day: 'numeric' });
  return (
    <Row label={tx('广告拦截')} note={busy ?? (day ? tx('规则更新于 {day}', { day }) : tx('EasyList 等规则'))}>
      <span className="web-pair">
        <IconButton label={tx('更新规则')} disabled={busy !== undefined || !on} onClick={update}>
          {busy ? <Spinner /> : <RefreshCw size={15} aria-hidden />}
        </IconButton>
        <Switch label={tx('广告拦截')} checked={on} onChange={toggle} />
      </span>
    </Row>
  );
}

/** A phone has no other settings for web sites. */
export const PhoneAdblockSection = () => (
  <Section>
    <AdblockRow />
  </Section>
);

export function AdblockItem() {
  const { on, ready, updatedAt, busy } = useAdblock();
  return (
    <div className={on ? 'web-row' : 'web-row off'}>
      <span className="web-row-main" title={busy ?? tx('内置的广告和跟踪器拦截（EasyList 等规则），对所有网页生效')}>
        <Shield className="web-icon" size={16} aria-hidden />
        <span className="web-row-text">
          <span>{tx('广告拦截')}</span>
          {on && !ready && !updatedAt && <small className="whole">{tx('规则还没下载好，暂时不拦截')}</small>}
        </span>
      </span>
      {busy && <Spinner size={14} />}
      <Switch label={tx('广告拦截')} title={on ? tx('停用⟨动作⟩') : tx('启用⟨动作⟩')} checked={on} onChange={toggle} />
    </div>
  );
}
