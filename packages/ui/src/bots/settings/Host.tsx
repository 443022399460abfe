/*
 * Builds the settings page for the bots of one computer. BotHostSettings asks the chosen host for
 * its settings and limits, draws nothing but an error row until they come, and then hands parts of
 * the answer to the sections. A change made through `save` travels as a patch, and the host's
 * reply replaces the answer on screen, so those controls show what the host kept. The keep-alive
 * and lock-screen rows appear for the local computer alone and hold their own state, because their
 * values come from other calls.
 */
import type { UsageReport } from '@lumivane/ai/bots/usage';
import { type BotCard, type BotLimits, type BotRequests, type HostSettings, inAllWords } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { useEffect, useState } from 'react';
import { ApproversOnly, useAppStore, useMayDo } from '../../frame/app/index.ts';
import { PickerRow, Row, Section, SwitchRow } from '../../kit/controls/index.ts';
import { InlineTextInput } from '../InlineTextInput.tsx';
import { BotAvatar } from '../list/index.ts';
import { money } from '../money.ts';
import { PermissionsRow } from '../PermissionsRow.tsx';
import './settings.css';
import { askBots, askHost, LOCAL_HOST, tryBots, tryHost, useBotsStore } from '../store/index.ts';
import { HostError, useBotsOf, useChosenComputer, useHostAnswer } from './computer.tsx';

type HostAnswer = ReturnType<BotRequests['host.settings.get']>;

/** The usual choices together with the present one, in their order. */
const choices = (usual: number[], present: number, label: (n: number) => string) =>
  [...new Set([...usual, present])].sort((a, b) => a - b).map((n) => ({ value: String(n), label: label(n) }));

const BotName = ({ bot: { avatar, name } }: { bot: BotCard }) => (
  <span className="bot-line">
    <BotAvatar avatar={avatar} size={22} />
    {name}
  </span>
);

/**
 * Totals come straight from the report, while the rows per bot join it with the bots in the store,
 * so a bot that the store lacks gets no row.
 */
function UsageSection({ host }: { host: string }) {
  const bots = useBotsOf(host);
  // A run that ends has cost something.
  const atWork = bots.reduce((count, { state }) => count + state.runs, 0);
  // `atWork` serves as the change counter of useHostAnswer: with 1 and 2 runs it is 3, and when
  // one ends it falls to 2 and the report is fetched again. The earlier figures stay visible
  // meanwhile.
  const { answer: usage } = useHostAnswer(
    host,
    () => askHost(host, 'usage.get', { days: 1 }) as Promise<unknown> as Promise<UsageReport>,
    atWork,
  );
  // Bots without an entry or with nothing spent this month drop out here, which is what makes the
  // `own!` below hold. Months of 0.4, 0 and 2 leave two rows, 2 before 0.4.
  const spent = bots
    .map(({ bot }) => ({ bot, own: usage?.byBot[bot.id] }))
    .filter(({ own }) => (own?.month.usd ?? 0) > 0)
    .sort((a, b) => b.own!.month.usd - a.own!.month.usd);
  return (
    <>
      <Section title={tx('用量')}>
        <Row label={tx('今天')}>{usage ? money(usage.today.usd) : '—'}</Row>
        <Row label={tx('本月')}>{usage ? money(usage.month.usd) : '—'}</Row>
      </Section>
      {spent.length > 0 && (
        <Section title={tx('各个 Bot')}>
          {spent.map(({ bot, own }) => (
            <Row key={bot.id} label={<BotName bot={bot} />}>
              {tx('今天 {a}', { a: money(own!.today.usd) })} · {tx('本月 {b}', { b: money(own!.month.usd) })}
            </Row>
          ))}
        </Section>
      )}
    </>
  );
}

/** Shown where the system can start the application again. */
function KeepAliveRow() {
  const keepAlive = useAppStore((app) => app.platform?.keepAlive);
  // Null means that the state isn't known yet. A failed `get` leaves it so, and the row stays
  // hidden.
  const [on, setOn] = useState<boolean | null>(null);
  useEffect(() => {
    keepAlive?.get().then(setOn, () => {});
  }, [keepAlive]);
  if (!keepAlive || on === null) return null;
  // The switch moves at once and then settles on what `set` reports; a rejection counts as the
  // opposite of the wish. Turning it on with a rejected call gives `now` false, so it flips back
  // and the toast appears.
  const change = async (wanted: boolean) => {
    setOn(wanted);
    const now = await keepAlive.set(wanted).catch(() => !wanted);
    setOn(now);
    if (now !== wanted) useAppStore.getState().showToast(tx('系统没有接受这项更改'));
  };
  return <SwitchRow label={tx('意外退出后自动重新打开')} checked={on} onChange={change} />;
}

/** Lets a phone hear that something waits while nobody sits at the computer. */
function LockScreenRows() {
  const isPhone = useAppStore((app) => app.platform?.viaRemote !== undefined);
  const canPush = useBotsStore(({ hosts }) => hosts[LOCAL_HOST]?.caps.includes('push-v1') === true);
  // Undefined until the first answer, which hides the rows; a failed first question shows the
  // switch as off instead.
  const [push, setPush] = useState<{ on: boolean; link?: string }>();
  useEffect(() => {
    if (isPhone && canPush)
      askBots('host.push').then(setPush, () => {
        setPush({ on: false });
      });
  }, [isPhone, canPush]);
  if (!push) return null;
  // Without a reply to the change, `push` is put back: this closure still holds the value from
  // before the click. The link is gone between the click and the reply, as the interim state
  // carries only `on`.
  const change = async (on: boolean) => {
    setPush({ on });
    setPush((await tryBots('host.push', { on })) ?? push);
  };
  return (
    <>
      <SwitchRow
        label={tx('锁屏时通知')}
        note={tx('没人在电脑前时，经 ntfy 告诉这台手机有几件事在等你，不说是什么')}
        checked={push.on}
        onChange={change}
      />
      {push.link && (
        <Row label={tx('要先装好 ntfy 应用')}>
          <a className="btn s" href={push.link} rel="noreferrer">
            {tx('在 ntfy 里订阅')}
          </a>
        </Row>
      )}
    </>
  );
}

/** So long a look-up may take that shows whether a proxy makes up addresses. */
const LOOKUP_MS = 2000;

/** Warns of a proxy behind which bots can't see where a name leads. */
function ProxyNote({ host, known }: { host: string; known: boolean }) {
  // `known` seeds the state at mount only, so the parent keys this component by host to start
  // afresh for another computer.
  const [isFake, setFake] = useState(known);
  useEffect(() => {
    if (known) return;
    const look = () =>
      askHost(host, 'host.settings.get').then(
        ({ fakeIp }) => setFake(fakeIp === true),
        () => {},
      );
    // The question is put once more after the look-up has had its time, since the first settings
    // answer may have come before its result. Leaving earlier cancels the timer.
    const timer = setTimeout(look, LOOKUP_MS);
    return () => clearTimeout(timer);
  }, [host, known]);
  if (!isFake) return null;
  return (
    <Row
      label={tx('代理开着 fake-IP 模式')}
      note={tx('Bot 读网页时看不出一个域名会不会通向本地网络。直接写 IP 的本地地址照样打不开。')}
    />
  );
}

function PermissionsSection({ host }: { host: string }) {
  // Bots without a visible config are left out, so `config!` holds below. Each row sends a patch
  // with the permissions alone and draws its state from the store.
  const own = useBotsOf(host).filter(({ mine, config }) => mine && config);
  if (own.length === 0) return null;
  return (
    <Section title={tx('什么时候问你')}>
      {own.map(({ bot, config }) => (
        <PermissionsRow
          key={bot.id}
          label={<BotName bot={bot} />}
          config={config!}
          onChange={(permissions) =>
            void tryHost(host, 'bots.config.set', { id: bot.id, patch: inAllWords({ permissions }) })
          }
        />
      ))}
    </Section>
  );
}

/** How the chosen computer runs its bots. */
export function BotHostSettings() {
  const host = useChosenComputer();
  const mayChange = useMayDo('approve');
  const name = useBotsStore(({ hosts }) => hosts[host]?.name);
  const { answer, error, retry, change } = useHostAnswer<HostAnswer>(host, () => askHost(host, 'host.settings.get'));
  if (!answer) return <HostError error={error} retry={retry} />;
  const { settings, limits } = answer;
  const isHere = host === LOCAL_HOST;
  // Only the changed part is sent. Without a reply the old answer stays, and the controls go on
  // showing the old values.
  const save = async (patch: { settings?: Partial<HostSettings>; limits?: Partial<BotLimits> }) => {
    const next = await tryHost(host, 'host.settings.set', patch);
    if (next) change(next);
  };
  // The patch is partial at its top level only, so `notify` has to go out whole. Switching on
  // `problem` sends the other keys with their present values beside it.
  const notify = (key: keyof HostSettings['notify'], label: string) => (
    <SwitchRow
      label={label}
      checked={settings.notify[key]}
      disabled={!mayChange}
      onChange={(on) => void save({ settings: { notify: { ...settings.notify, [key]: on } } })}
    />
  );
  // Both pickers add the present value to their usual choices, so one outside the list still has
  // an option: a limit of 45 gives 10, 15, 30, 45, 60, 120. Their values are strings and become
  // numbers again before saving.
  return (
    <>
      <ApproversOnly>
        <PermissionsSection host={host} />
      </ApproversOnly>
      <Section title={tx('通知')}>
        {notify('needsYou', tx('需要你'))}
        {notify('result', tx('有新结果'))}
        {notify('problem', tx('出问题'))}
        {isHere && <LockScreenRows />}
      </Section>
      <ApproversOnly>
        <Section
          title={isHere ? tx('这台电脑') : name || tx('电脑')}
          note={tx(
            'Linux 和 Windows 上没有命令沙箱：Bot 运行每条命令都先问你。你允许的命令能做你自己能做的一切，也能联网，能读你的文件。',
          )}
        >
          <Row label={tx('名字')} note={tx('别的电脑这样称呼它')}>
            <span className="bot-host-name">
              <InlineTextInput
                label={tx('名字')}
                value={settings.name}
                maxLength={40}
                required
                onSave={(name) => void save({ settings: { name } })}
              />
            </span>
          </Row>
          <SwitchRow
            label={tx('当 Bot 主机')}
            note={tx('不睡眠，关掉窗口以后也一直在后台运行')}
            checked={settings.dedicated}
            onChange={(dedicated) => void save({ settings: { dedicated } })}
          />
          {isHere && <KeepAliveRow />}
          <ProxyNote key={host} host={host} known={answer.fakeIp === true} />
          <PickerRow
            label={tx('你不在时的询问')}
            value={String(limits.approvalExpiryMin)}
            options={choices([10, 15, 30, 60, 120], limits.approvalExpiryMin, (n) => tx('{n} 分钟后作废', { n }))}
            onChange={(value) => void save({ limits: { approvalExpiryMin: Number(value) } })}
          />
          <PickerRow
            label={tx('活动记录保留')}
            value={String(settings.auditDays)}
            options={choices([7, 30, 90, 180, 365], settings.auditDays, (n) =>
              n === 365 ? tx('1 年') : tx('{n} 天', { n }),
            )}
            onChange={(value) => void save({ settings: { auditDays: Number(value) } })}
          />
        </Section>
      </ApproversOnly>
      <UsageSection host={host} />
    </>
  );
}
