import { tx } from '@lumivane/core/i18n';
import { useEffect, useState } from 'react';
import { cleanErrorText, useAppStore, useMayDo } from '../../frame/app/index.ts';
import { Modal } from '../../kit/controls/index.ts';
import { preference } from '../../kit/preferences/index.ts';
import { useSchedules } from './platform.ts';

/** The question was put aside: the list of tasks goes on asking. */
const isPutAside = preference('held-tasks-put-aside', false);

/** Whether the tasks of a copied data folder wait for an answer, and the way to give it. */
function useHeld() {
  const schedules = useSchedules();
  const [areHeld, setHeld] = useState(false);
  useEffect(() => {
    const ask = () => void schedules?.areHeld().then(setHeld, () => {});
    ask();
    return schedules?.onChanged(ask);
  }, [schedules]);
  const settle = (runHere: boolean) => () =>
    schedules?.settle(runHere).then(
      () => {
        isPutAside.set(false);
        setHeld(false);
      },
      (error) => useAppStore.getState().showToast(cleanErrorText(error)),
    );
  return { areHeld, settle };
}

const reason = () =>
  tx('Lumivane 的数据是从别的电脑或别的位置复制来的。原来那边如果还在用，同一个任务会在两边各跑一次。');

/** Says in the list of tasks that they wait. */
export function HeldTasks() {
  const { areHeld, settle } = useHeld();
  const mayAnswer = useMayDo('approve');
  if (!areHeld) return null;
  return (
    <div className="held-tasks" role="status">
      <strong>{tx('定时任务都暂停着')}</strong>
      <p>{reason()}</p>
      {mayAnswer && (
        <div className="held-tasks-answers">
          <button type="button" className="btn s" onClick={settle(false)}>
            {tx('不在这里运行')}
          </button>
          <button type="button" className="btn s" onClick={settle(true)}>
            {tx('在这里运行')}
          </button>
        </div>
      )}
    </div>
  );
}

/** Asks once, in whatever the window shows, whether the tasks shall run here. */
export function HeldTasksQuestion() {
  const { areHeld, settle } = useHeld();
  const [isShown, setShown] = useState(!isPutAside.get());
  const close = () => {
    isPutAside.set(true);
    setShown(false);
  };
  if (!areHeld || !isShown) return null;
  return (
    <Modal title={tx('定时任务也在这里运行吗？')} onClose={close}>
      <div className="modal-msg">{reason()}</div>
      <div className="modal-actions">
        <button type="button" className="btn s aside" onClick={close}>
          {tx('以后再说')}
        </button>
        <button type="button" className="btn s" onClick={settle(false)}>
          {tx('不在这里运行')}
        </button>
        <button type="button" className="btn p" onClick={settle(true)}>
          {tx('在这里运行')}
        </button>
      </div>
    </Modal>
  );
}
