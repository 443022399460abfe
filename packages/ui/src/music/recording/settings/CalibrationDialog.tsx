/*
 * Shows the latency measurement from the `calib` entry of the recording store: null hides the
 * dialog, and `runLatencyCalibration` is started from its button.
 */
import { tx } from '@lumivane/core/i18n';
import { MusicDialog } from '../../dialogs/index.ts';
import { useRecording } from '../../state/index.ts';
import { runLatencyCalibration } from '../calibration.ts';

/** Leads through the measuring of the delay between output and input. */
export function CalibrationDialog() {
  const calib = useRecording((recording) => recording.calib);
  if (!calib) return null;
  const { step, result, error } = calib;
  // Closing only clears the store's entry; it doesn't itself stop a measurement.
  const close = () => useRecording.setState({ calib: null });
  const foot = (
    <>
      {step !== 2 && (
        <button type="button" className={result ? 'btn' : 'btn p'} onClick={() => void runLatencyCalibration()}>
          {step === 1 ? tx('开始测量') : tx('再测一次')}
        </button>
      )}
      {result && (
        <button type="button" className="btn p" onClick={close}>
          {tx('完成')}
        </button>
      )}
    </>
  );
  return (
    <MusicDialog title={tx('录音延迟')} name="calibrate" onClose={close} foot={foot}>
      {step === 1 && <p>{tx('用一根线把输出接到输入，或者让麦克风听得到音箱。会放几声测试音。')}</p>}
      {step === 2 && <p role="status">{tx('正在听测试音…')}</p>}
      {result && <p role="status">{tx('延迟 {ms} 毫秒。以后录的声音都按它对齐。', { ms: result.latencyMs })}</p>}
      {error && <p role="alert">{error}</p>}
    </MusicDialog>
  );
}
