/*
 * Lets the user set up a master export and start it. The form and its action are separate
 * components that the dialog places apart, so they share their state through the deliver view's
 * store. Edits go into it at once by setDelivery or setReleaseMetadata, and deliverMaster is
 * called without arguments. The chosen preset decides which formats, placeholders and options
 * appear. The metadata check serves both sides: it explains a problem under the field and blocks
 * the export button.
 */
import { decimalText, tx } from '@lumivane/core/i18n';
import type { DeliveryPreset, ReleaseMetadata } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useMemo } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { DialogNumberField, DialogSelectField, FilesField } from '../dialogs/index.ts';
import { canRunMusicTools, useMissingCapability } from '../session/index.ts';
import { BIT_DEPTHS, setDelivery, setReleaseMetadata, useDeliverView } from '../state/index.ts';
import { CustomNumberField } from './CustomNumberField.tsx';
import { DeliveryPresets } from './DeliveryPresets.tsx';
import { ExportAction } from './ExportAction.tsx';
import { checkIsrc, type IsrcProblem } from './isrc.ts';
import { MasterReport } from './MasterReport.tsx';
import { cancelMasterExport, deliverMaster } from './master.ts';
import { presetFormats, presetTable } from './presets.ts';

/**
 * Offers a choice only when the preset has two or more formats; with one there is nothing to leave
 * out.
 */
function Formats({ preset }: { preset: DeliveryPreset }) {
  const { formats } = useDeliverView((view) => view.settings);
  const offered = presetFormats(preset);
  if (offered.length < 2) return null;
  // An empty list means all formats. With wav and flac on offer and [] stored, both are ticked,
  // and clearing flac stores [wav]. Clearing the last tick stores [] again, which brings all of
  // them back. Stored formats that this preset does not offer are ignored.
  const ticked = offered.filter((format) => formats.length === 0 || formats.includes(format));
  return (
    <fieldset className="mu-dl-formats">
      <legend>{tx('格式')}</legend>
      {offered.map((format) => (
        <label key={format}>
          <input
            type="checkbox"
            checked={ticked.includes(format)}
            onChange={({ target: { checked } }) =>
              setDelivery({ formats: checked ? [...ticked, format] : ticked.filter((one) => one !== format) })
            }
          />
          {format.toUpperCase()}
        </label>
      ))}
    </fieldset>
  );
}

function Options({ preset }: { preset: DeliveryPreset }) {
  // Two conventions for "as the preset has it" meet here. The custom number fields use null and
  // show the preset's value as placeholder, so a typed 0 is a real setting. The sample rate and
  // bit depth lists need a value for each option and use 0 for it, which is also what an unset
  // value is shown as.
  const settings = useDeliverView((view) => view.settings);
  // Each trim edit passes a whole object spread from this one, so that the other two fields keep
  // their values. A cleared length becomes 0 and not null.
  const { trim } = settings;
  // Judged by the preset's outputs and not by the ticked formats, so the option stays visible when
  // Opus is unticked.
  const lossy = preset.outputs.some(({ format }) => format === 'opus');
  return (
    <details className="mu-dl-more">
      <summary>{tx('选项')}</summary>
      <DialogSelectField
        f="normalize"
        label={tx('响度')}
        value={settings.normalize}
        options={[
          ['off', tx('不动电平')],
          ['gain', tx('静态增益')],
        ]}
        onChange={(normalize) => setDelivery({ normalize })}
      />
      <CustomNumberField
        f="targetLufs"
        label={tx('响度目标')}
        unit="LUFS"
        value={settings.targetLufs ?? null}
        preset={preset.loudness.targetLufs ?? null}
        range={[-40, 0]}
        onChange={(targetLufs) => setDelivery({ targetLufs })}
      />
      <CustomNumberField
        f="truePeak"
        label={tx('真峰值上限')}
        unit="dBTP"
        value={settings.truePeak ?? null}
        preset={preset.loudness.maxTruePeakDbtp ?? null}
        range={[-12, 0]}
        onChange={(truePeak) => setDelivery({ truePeak })}
      />
      <DialogSelectField
        f="sampleRate"
        label={tx('采样率')}
        value={settings.sampleRate ?? 0}
        options={[
          [0, tx('按预设')],
          [44_100, `${decimalText(44.1, 1)} kHz`],
          [48_000, '48 kHz'],
          [96_000, '96 kHz'],
        ]}
        onChange={(sampleRate) => setDelivery({ sampleRate })}
      />
      <DialogSelectField
        f="bitDepth"
        label={tx('位深')}
        value={settings.bitDepth ?? 0}
        options={[[0, tx('按预设')], ...BIT_DEPTHS]}
        onChange={(bitDepth) => setDelivery({ bitDepth })}
      />
      <DialogSelectField
        f="dither"
        label={tx('抖动')}
        value={settings.dither}
        options={[
          ['preset', tx('按预设')],
          ['none', tx('不加')],
          ['tpdf', 'TPDF'],
          ['shaped', tx('噪声整形')],
        ]}
        onChange={(dither) => setDelivery({ dither })}
      />
      {lossy && (
        <DialogSelectField
          f="lossyPeak"
          label={tx('有损预检')}
          value={settings.lossyPeak}
          options={[
            ['report', tx('只报')],
            ['reencode', tx('降了重编')],
          ]}
          onChange={(lossyPeak) => setDelivery({ lossyPeak })}
        />
      )}
      <DialogNumberField
        f="tailSeconds"
        label={tx('结尾多留')}
        unit={tx('秒')}
        value={settings.tailSeconds}
        min={0}
        max={120}
        placeholder={tx('自动')}
        onChange={(tailSeconds) => setDelivery({ tailSeconds })}
      />
      <label className="mu-dl-check">
        <input
          type="checkbox"
          checked={trim.enabled}
          onChange={({ target: { checked } }) => setDelivery({ trim: { ...trim, enabled: checked } })}
        />
        {tx('首尾静音修剪')}
      </label>
      {trim.enabled && (
        <>
          <DialogNumberField
            label={tx('开头留（毫秒）')}
            value={trim.headMs}
            min={0}
            max={10_000}
            onChange={(headMs) => setDelivery({ trim: { ...trim, headMs: headMs ?? 0 } })}
          />
          <DialogNumberField
            label={tx('结尾留（毫秒）')}
            value={trim.tailMs}
            min={0}
            max={60_000}
            onChange={(tailMs) => setDelivery({ trim: { ...trim, tailMs: tailMs ?? 0 } })}
          />
        </>
      )}
      <label className="mu-dl-field" data-f="naming">
        <span>{tx('文件名')}</span>
        <input
          className="mu-mx-text"
          value={settings.naming}
          placeholder="{title}"
          onChange={(event) => setDelivery({ naming: event.target.value })}
        />
      </label>
    </details>
  );
}

/**
 * Keyed by the problem type, so a new kind of problem without a text here fails the type check.
 */
const ISRC_PROBLEMS: Record<IsrcProblem, () => string> = {
  hyphen: () => tx('连字符的位置不对（CC-XXX-YY-NNNNN）'),
  length: () => tx('长度不对：应为 12 位'),
  country: () => tx('前两位应为国家码字母'),
  registrant: () => tx('第 3–5 位应为字母或数字'),
  digits: () => tx('后 7 位应为数字'),
};

/**
 * Gives the text to show for a wrong value, or null when it is fine. Only the date and the ISRC
 * have rules; other fields accept anything.
 */
function problemOf(key: keyof ReleaseMetadata, value: string): string | null {
  // An empty or blank field is no problem: all metadata is optional.
  if (!value.trim()) return null;
  // Month and day form one optional group, so 2024 and 2024-05-17 pass while 2024-05 and 2024-5-17
  // fail. Days up to 31 are accepted for every month; the calendar is not consulted.
  if (key === 'date' && !/^\d{4}(-(0[1-9]|1[0-2])-(0[1-9]|[12]\d|3[01]))?$/.test(value.trim()))
    return tx('日期应写成 YYYY 或 YYYY-MM-DD');
  const code = key === 'isrc' ? checkIsrc(value) : null;
  return code && !code.ok ? ISRC_PROBLEMS[code.why]() : null;
}

/**
 * This list drives both the form and the check before export, so a key left out of it is neither
 * shown nor checked. The cover is absent because it has a file field of its own. It is a function
 * so that the labels are translated on each call.
 */
const TAGS = (): [key: keyof ReleaseMetadata, label: string][] => [
  ['title', tx('标题')],
  ['artist', tx('艺人')],
  ['album', tx('专辑')],
  ['track', tx('曲目号')],
  ['composer', tx('作曲')],
  ['genre', tx('风格')],
  ['date', tx('日期')],
  ['copyright', tx('版权')],
  ['isrc', 'ISRC'],
  ['comment', tx('备注')],
];

/**
 * One output other than WAV is enough: a preset with wav and flac holds a picture, one with wav
 * alone does not. The note that depends on it appears only once a cover is chosen.
 */
const holdsPicture = ({ outputs }: DeliveryPreset) => outputs.some(({ format }) => format !== 'wav');

/**
 * The song's title serves only as the placeholder of the title field; it is not written into the
 * metadata.
 */
function Metadata({ title, preset }: { title: string; preset: DeliveryPreset }) {
  const metadata = useDeliverView((view) => view.metadata);
  return (
    <details className="mu-dl-more">
      <summary>{tx('元数据')}</summary>
      {TAGS().map(([key, label]) => {
        // The empty string keeps the input controlled while the key is still unset.
        const value = metadata[key] ?? '';
        // Checked again on each keystroke, so a half-typed date such as 2024-0 shows its message
        // until it is complete.
        const problem = problemOf(key, value);
        return (
          <label key={key} className="mu-dl-field" data-f={key}>
            <span>{label}</span>
            <input
              className="mu-mx-text"
              value={value}
              placeholder={key === 'title' ? title : undefined}
              maxLength={500}
              aria-invalid={problem !== null || undefined}
              onChange={(event) => setReleaseMetadata({ [key]: event.target.value })}
            />
            {problem && <small role="alert">{problem}</small>}
          </label>
        );
      })}
      <FilesField
        label={tx('封面')}
        kind="image"
        pick={tx('选图片…')}
        single
        paths={metadata.cover ? [metadata.cover] : []}
        onChange={([cover = '']) => setReleaseMetadata({ cover })}
      />
      {metadata.cover && !holdsPicture(preset) && (
        <p className="mu-dl-note">{tx('WAV 放不下封面：只有 FLAC 和 Opus 会带上它。')}</p>
      )}
    </details>
  );
}

export function MasterTarget({ project }: { project: ProjectClient }) {
  // The table is built once per mount, not on each change of a setting.
  const table = useMemo(presetTable, []);
  const library = useAppStore((app) => app.platform?.music?.library);
  // Choosing another preset also empties the formats, because ticks made for the old one may not
  // fit. The empty list then stands for all that the new preset offers.
  const selected = useDeliverView((view) => view.settings.preset);
  // An id that the table no longer has falls back to the first preset without touching the store.
  // The parts below get this resolved preset, so the ticked row and the options agree. The table
  // must not be empty.
  const preset = table.presets.find(({ id }) => id === selected) ?? table.presets[0]!;
  return (
    <>
      <DeliveryPresets
        table={table}
        selected={preset.id}
        library={library}
        onSelect={(id) => setDelivery({ preset: id, formats: [] })}
      />
      <Formats preset={preset} />
      <Options preset={preset} />
      <Metadata title={project.mirror.getRow('project', '_')?.metadata.title ?? ''} preset={preset} />
      <MasterReport project={project} />
    </>
  );
}

export function MasterAction() {
  const exporting = useDeliverView((view) => view.exporting);
  const progress = useDeliverView((view) => view.progress);
  const metadata = useDeliverView((view) => view.metadata);
  // Serves as both switch and tooltip: null lets the export run, a text disables the button and
  // explains why. It takes precedence over the message about metadata.
  const missing = useMissingCapability('master');
  // One wrong field blocks the whole export: a date of 2024-05 disables the button even when that
  // section is folded shut.
  const wrong = TAGS().some(([key]) => problemOf(key, metadata[key] ?? '') !== null);
  return (
    <ExportAction
      act="export-master"
      label={tx('导出母带')}
      busy={exporting}
      progress={progress}
      disabled={!canRunMusicTools() || missing !== null || wrong}
      why={missing ?? (wrong ? tx('元数据里有一项写得不对') : null)}
      onRun={() => void deliverMaster()}
      onCancel={cancelMasterExport}
    />
  );
}
