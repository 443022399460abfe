/*
 * Shows the memory that all bots of the chosen computer share, and lets it be edited, undone and
 * confirmed. MemoryList does the editing; this component sends the result to the host and then
 * reads the memory again.
 */
import { SHARED_MEMORY } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { TriangleAlert } from 'lucide-react';
import { useMayDo } from '../../frame/app/index.ts';
import { Section } from '../../kit/controls/index.ts';
import { MemoryList } from '../MemoryList.tsx';
import './settings.css';
import { askHost, tryHost, useBotsStore } from '../store/index.ts';
import { HostError, useChosenComputer, useHostAnswer } from './computer.tsx';

/** What all bots of a computer know. */
export function SharedMemory() {
  const host = useChosenComputer();
  // A new revision makes useHostAnswer ask again, which brings in changes made elsewhere.
  const rev = useBotsStore((bots) => bots.memory[SHARED_MEMORY]?.rev);
  const mayChange = useMayDo('operate');
  const mayConfirm = useMayDo('approve');
  const {
    answer: memory,
    error,
    retry,
  } = useHostAnswer(host, () => askHost(host, 'memory.get', { botId: SHARED_MEMORY }), rev);
  const hash = memory?.unconfirmed;
  // The hash is the one that came with the memory on screen, so the confirmation names the state
  // that the user saw.
  const confirm = async (hash: string) => {
    await tryHost(host, 'bots.confirmEdit', { id: SHARED_MEMORY, seen: { 'memory.md': hash } });
    retry();
  };
  return (
    <>
      <HostError error={error} retry={retry} />
      <Section note={tx('每个 Bot 都会读到这些。')}>
        <div className="bot-shared">
          <MemoryList
            title={tx('所有 Bot 共用的记忆')}
            entries={memory?.entries}
            former={memory?.former}
            readOnly={!mayChange}
            put={async (entries, before) => {
              // `before` goes along so that the host learns which entries the edit started from.
              // The memory is read again even if the change failed, and MemoryList gets the
              // outcome.
              const isKept = await tryHost(host, 'memory.put', { botId: SHARED_MEMORY, entries, before });
              retry();
              return isKept;
            }}
            undo={async (old) => {
              await tryHost(host, 'memory.undo', { botId: SHARED_MEMORY, ...old });
              retry();
            }}
          >
            {hash !== undefined && (
              <div className="vibe-warning" role="alert">
                <TriangleAlert size={14} aria-hidden />
                <span>{tx('记忆在别处改过')}</span>
                {mayConfirm && (
                  <button type="button" className="dial" onClick={() => void confirm(hash)}>
                    {tx('确认')}
                  </button>
                )}
              </div>
            )}
          </MemoryList>
        </div>
      </Section>
    </>
  );
}
