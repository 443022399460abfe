/*
 * Lists the permission levels of a chat and changes the level, either from a dial's menu or by
 * stepping through them. Both ways end in the same setter, which first ends the chat's trust and
 * then stores the level. The stored value is normalized wherever it is read here, and trust, kept
 * apart from it, overrides what the dial shows.
 */
import { normalizePerm } from '@lumivane/ai/guard';
import type { PermMode } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { FilePen, Hand, ListChecks, ShieldCheck, ShieldOff } from 'lucide-react';
import { type Icon, useAppStore } from '../../frame/app/index.ts';
import { sessionOf, setChatOptions, useSession } from '../chat/index.ts';
import { Dial, DialItem } from './Dial.tsx';
import { endTrust, useTrust } from './trusted-chats.ts';

/** In the order of every menu that offers them. */
export const permLevels = (): { value: PermMode; label: string; note: string; icon: Icon }[] => [
  { value: 'auto', label: tx('自动'), note: tx('由模型把关，只有风险大的操作才问你'), icon: ShieldCheck },
  { value: 'manual', label: tx('手动'), note: tx('改文件、运行命令之前都先问你'), icon: Hand },
  { value: 'edits', label: tx('接受编辑'), note: tx('直接改项目里的文件，运行命令前问你'), icon: FilePen },
  { value: 'plan', label: tx('计划'), note: tx('只看不改，先拿出方案等你批准'), icon: ListChecks },
  { value: 'bypass', label: tx('跳过权限确认'), note: tx('什么都不问，命令的后果无法撤销'), icon: ShieldOff },
];

function setPerm(key: string, perm: PermMode): void {
  // Picking the level already stored has to end trust too, or the dial would go on showing that
  // everything is allowed.
  endTrust(key);
  void setChatOptions(key, { perm });
}

/** The level that asks nothing is chosen in the menu only: whoever walks back by Shift+Tab passes through the others. */
export function cyclePerm(key: string, canPlan = true): void {
  const levels = permLevels().filter(({ value }) => value !== 'bypass' && (canPlan || value !== 'plan'));
  // A current level that was filtered out gives -1, so the next one is index 0: from bypass the
  // step leads to auto. With all four left, plan at 3 wraps to (3 + 1) % 4 = 0, also auto.
  const at = levels.findIndex(({ value }) => value === normalizePerm(sessionOf(key).perm));
  const { value, label } = levels[(at + 1) % levels.length]!;
  setPerm(key, value);
  useAppStore.getState().showToast(tx('权限改为「{level}」', { level: label }));
}

export function PermPicker({ sessionKey }: { sessionKey: string }) {
  const perm = useSession(sessionKey, (session) => normalizePerm(session.perm));
  const trusted = useTrust(sessionKey);
  const levels = permLevels();
  const everything = {
    label: tx('允许一切'),
    note: tx('你在一张卡片上允许了这次对话里的一切。选一个级别就结束'),
    icon: ShieldOff,
  };
  // Trust wins over the stored level, so no level is checked in the menu meanwhile. The assertion
  // relies on normalizePerm giving one of the listed values.
  const level = trusted ? everything : levels.find(({ value }) => value === perm)!;
  return (
    <Dial
      name={tx('权限')}
      value={level.label}
      detail={tx('{note}（Shift+Tab 切换）', { note: level.note })}
      icon={level.icon}
      className={`perm-dial ${trusted ? 'bypass' : perm}`}
    >
      {(close) => (
        <>
          {trusted && <DialItem {...everything} checked onPick={close} />}
          {levels.map(({ value, ...item }) => (
            <DialItem
              key={value}
              {...item}
              checked={!trusted && value === perm}
              onPick={() => {
                close();
                setPerm(sessionKey, value);
              }}
            />
          ))}
        </>
      )}
    </Dial>
  );
}
