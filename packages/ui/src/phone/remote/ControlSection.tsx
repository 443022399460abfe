/*
 * Lets the user allow agents to operate a phone, choose which one, and take back what was allowed
 * or learned there. The list of phones is read from `remote` and read again on its changes; the
 * one marked `used` drives the whole section. Actions go through `ask` or `change` from the
 * surrounding view, and the learned roads are fetched only on request.
 */
import { phoneToolTitles } from '@lumivane/ai/phone';
import type { ControlledPhone, LearnedRoad, RemoteStatus } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { useEffect, useState } from 'react';
import { lazy, PickerRow, Row, Section, SwitchRow } from '../../kit/controls/index.ts';
import type { RemoteView } from './use-remote.ts';

/** For those who work on the agents; they switch it on in the page's storage. */
const EvalSection = lazy(() => import('./EvalSection.tsx'));

/**
 * Shows the roads in three stages: a button to load them, a note when there are none, then a row
 * for each. `ControlSection` keys it by device, so choosing another phone drops the loaded list
 * and one phone's roads don't show under another.
 */
function Roads({ remote, ask, phone }: RemoteView & { phone: ControlledPhone }) {
  // Undefined means not loaded yet, which differs from a loaded empty list.
  const [roads, setRoads] = useState<LearnedRoad[]>();
  const { device } = phone;
  // A result that is missing leaves the list as it was; an empty array still counts as found.
  const read = () => void ask(remote.roads(device)).then((found) => found && setRoads(found));
  if (!roads)
    return (
      <Row label={tx('学会的路')} note={tx('做成过的事，下次照着走，不用再想。它们存在手机上')}>
        <button type="button" className="btn s" onClick={read}>
          {tx('查看')}
        </button>
      </Row>
    );
  if (roads.length === 0) return <Row label={tx('还没有学会的路')} />;
  // A road without its request is named by its app. Forgetting one reads the list again instead of
  // removing the row here.
  return roads.map(({ id, app, ask: asked, steps }) => (
    <Row key={id} label={asked || app} note={tx('{app}，{n} 步', { app, n: steps })}>
      <button
        type="button"
        className="btn s"
        aria-label={tx('忘掉「{ask}」', { ask: asked || app })}
        onClick={() => void ask(remote.forgetRoad(device, id)).then(read)}
      >
        {tx('忘掉')}
      </button>
    </Row>
  ));
}

/** Whether agents may operate phones, which one, and what they have been allowed and have learned there. */
export function ControlSection(view: RemoteView & { status: RemoteStatus }) {
  const { remote, status, busy, ask, change } = view;
  const [phones, setPhones] = useState<ControlledPhone[]>([]);
  useEffect(() => {
    // A failed read is dropped quietly and keeps the former list, which is empty at first.
    const read = () => void remote.phones().then(setPhones, () => {});
    read();
    // What `onChanged` returns serves as the effect's cleanup, so it runs on unmount or when
    // `remote` changes.
    return remote.onChanged(read);
  }, [remote]);
  const phone = phones.find(({ used }) => used);
  // Only a phone with the app can offer itself.
  if (!phone) return null;
  // The picker needs a second phone, and the row of allowed apps at least one app.
  return (
    <Section title={tx('手机操作')}>
      <SwitchRow
        label={tx('让 AI 操作连着的手机')}
        note={tx(
          'Zarize 可以在「{name}」的后台屏上打开、读取、操作 App；第一次碰某个 App、每次发送和付款前都会问你。「跳过权限确认」的对话只在付款前问',
          { name: phone.name },
        )}
        checked={status.phoneControl}
        disabled={busy}
        onChange={(phoneControl) => change(remote.set({ phoneControl }))}
      />
      {phones.length > 1 && (
        <PickerRow
          label={tx('操作哪台手机')}
          value={phone.device}
          options={phones.map(({ device, name }) => ({ value: device, label: name }))}
          onChange={(device) => void ask(remote.choosePhone(device))}
        />
      )}
      {phone.apps.length > 0 && (
        <Row label={tx('对话里一直允许的 App')} note={phone.apps.join(tx('、'))}>
          <button type="button" className="btn s" onClick={() => void ask(remote.forgetApps(phone.device))}>
            {tx('都重新问')}
          </button>
        </Row>
      )}
      <Roads key={phone.device} {...view} phone={phone} />
      {localStorage.getItem('kq:phone-evals') === 'true' && <EvalSection phone={phone.name} />}
      <details className="phone-tools">
        <summary>{tx('AI 在手机上能做什么')}</summary>
        <dl>
          {Object.entries(phoneToolTitles()).map(([name, { label, hint }]) => (
            <div key={name}>
              <dt>{label}</dt>
              <dd>{hint}</dd>
            </div>
          ))}
        </dl>
      </details>
    </Section>
  );
}
