import { tx } from '@lumivane/core/i18n';
import { Modal } from '../../kit/controls/index.ts';

/** Asks whether this computer may also be reached from the internet. Null leaves all as it is. */
export function OpenQuestion({ onDone }: { onDone: (tunnel: boolean | null) => void }) {
  return (
    <Modal title={tx('也让外网能连到这台电脑吗？')} onClose={() => onDone(null)}>
      <p className="modal-msg">
        {tx(
          '「外网通道」会给这台电脑一个公开网址，不在家里也能连。没有配对的设备进不来，但从互联网上能打开配对页面。只在同一个 Wi-Fi 里用，可以不开它。',
        )}
      </p>
      <div className="modal-actions">
        <button type="button" className="btn s" onClick={() => onDone(null)}>
          {tx('取消')}
        </button>
        <button type="button" className="btn s" onClick={() => onDone(true)}>
          {tx('也开外网通道')}
        </button>
        {/* biome-ignore lint/a11y/noAutofocus: Enter answers the question */}
        <button type="button" className="btn p" autoFocus onClick={() => onDone(false)}>
          {tx('只用局域网')}
        </button>
      </div>
    </Modal>
  );
}
