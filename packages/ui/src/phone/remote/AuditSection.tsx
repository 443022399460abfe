/*
 * Lists the latest answers given from paired devices, with a button to clear them. The entries are
 * read on mount and again when `remote` or `status` changes.
 */
import type { RemoteAuditEntry } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { useEffect, useState } from 'react';
import { Row, Section } from '../../kit/controls/index.ts';
import { formatSyncTime } from '../../library/sync/index.ts';
import type { RemoteView } from './use-remote.ts';

/**
 * How many entries are asked for at most.
 */
const SHOWN = 30;

/**
 * Functions, so the texts are looked up at render and not at import. The `Record` type makes a new
 * decision without a label a type error.
 */
const decisions: Record<RemoteAuditEntry['decision'], () => string> = {
  allow: () => tx('允许'),
  deny: () => tx('拒绝'),
  allowAll: () => tx('本对话都允许'),
  allowRule: () => tx('允许并记住'),
  answer: () => tx('回答'),
};

/** What was answered from paired devices. */
export function AuditSection({ remote, status, ask }: RemoteView) {
  const [entries, setEntries] = useState<RemoteAuditEntry[]>([]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the status is read again after every new answer
  useEffect(() => void remote.audit(SHOWN).then(setEntries, console.warn), [remote, status]);
  // Also holds before the first read ends or when it fails, so the section appears only with
  // something to show.
  if (entries.length === 0) return null;
  return (
    <Section title={tx('手机上批过的操作')}>
      {entries.map(({ t, name, decision, tool, path }) => (
        <Row
          key={`${t} ${tool}`}
          label={`${decisions[decision]()} · ${path ?? tool}`}
          note={`${name} · ${formatSyncTime(t)}`}
        />
      ))}
      <Row label={tx('只记谁在什么时候答了什么，不记内容')}>
        <button
          type="button"
          className="btn s"
          onClick={() => void ask(remote.auditClear()).then(() => setEntries([]))}
        >
          {tx('清空')}
        </button>
      </Row>
    </Section>
  );
}
