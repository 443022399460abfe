/*
 * Sets up a separation, starts it and shows how it goes. The form, the input, the job and the
 * outcome live in useAudioTools, so a running job is still there when the dialog is opened again.
 * Fields write through setSeparation, and each render builds the request anew from the form and
 * the target; without a request neither the estimate nor the start can be pressed. Choosing
 * another input drops the estimate, because it was made for the former one.
 */
import './separation.css';
import { tx } from '@lumivane/core/i18n';
import { Plus, X } from 'lucide-react';
import { useEffect } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { IconButton, Segments } from '../../kit/controls/index.ts';
import { DialogNumberField, DialogSelectField, FilesField, MusicDialog } from '../dialogs/index.ts';
import { canRunMusicTools } from '../session/index.ts';
import {
  type ModelRole,
  type SeparationForm,
  type SeparationModel,
  type SeparationTarget,
  setSeparation,
  useAudioTools,
} from '../state/index.ts';
import { fixOf, listSepModels, loadSepDirs, refillSepPicks, stemIssues } from './registry.ts';
import { separationRequest } from './request.ts';
import { cancelSeparation, estimateSeparation, separationTarget, startSeparation } from './run.ts';
import { SeparationOutcome, SeparationProgress } from './SeparationOutcome.tsx';

/**
 * Built on each call, so that the labels are looked up when the dialog is drawn.
 */
const MODES = (): { value: SeparationForm['mode']; label: string }[] => [
  { value: 'stems', label: tx('分轨') },
  { value: 'karaoke', label: tx('去和声') },
  { value: 'deverb', label: tx('去混响') },
  { value: 'denoise', label: tx('降噪') },
  { value: 'chain', label: tx('处理链') },
];

/**
 * Which model fields a mode shows, in this order. Roles are shared: the main model picked for
 * karaoke is still picked after switching to deverb, since both read the same entry of form.pick.
 * A chain has its own list of steps and is left out, and the type demands an entry for any other
 * mode that is added.
 */
const ROLES: Record<Exclude<SeparationForm['mode'], 'chain'>, ModelRole[]> = {
  stems: ['model'],
  karaoke: ['main', 'splitter'],
  deverb: ['main', 'deverber'],
  denoise: ['denoiser'],
};

/**
 * Functions for the same reason as MODES: the text is looked up at drawing time.
 */
const ROLE_LABELS: Record<ModelRole, () => string> = {
  model: () => tx('模型'),
  main: () => tx('人声模型'),
  splitter: () => tx('和声模型'),
  deverber: () => tx('去混响模型'),
  denoiser: () => tx('降噪模型'),
};

/**
 * Offers only converted models, and identifies them by hash, so two models with the same name stay
 * apart. The empty value stands for no choice.
 */
const modelOptions = (models: readonly SeparationModel[]): [string, string][] => [
  ['', '—'],
  ...models.filter(({ converted }) => converted).map(({ sha256, name }): [string, string] => [sha256, name]),
];

/**
 * Shows the name of a target that isn't a file, and offers the file field in either case, so that
 * a file can take its place.
 */
function Target({ target }: { target: SeparationTarget | null }) {
  // What separationTarget offers at this moment; clearing the chosen file falls back to it.
  const own = separationTarget();
  const choose = (sepInput: SeparationTarget | null) => useAudioTools.setState({ sepInput, sepEstimate: null });
  const paths = target?.kind === 'file' ? [target.path] : [];
  return (
    <>
      {target && target.kind !== 'file' && (
        <p className="mu-dl-field">
          <span>{tx('音频')}</span> {target.label}
        </p>
      )}
      <FilesField
        label={tx('音频文件')}
        kind="audio"
        pick={tx('选择音频…')}
        paths={paths}
        single
        onChange={([path]) => choose(path ? { kind: 'file', path } : own)}
      />
    </>
  );
}

/** Files from the computer's own windows, dropped anywhere on the dialog. */
function takeDrop(event: React.DragEvent): void {
  // Only the first of several dropped files is taken.
  const [file] = event.dataTransfer.files;
  // There is no path when the drop holds no file, such as dragged text, or when the platform can't
  // tell one. The drop is then left to its default handling.
  const path = file && useAppStore.getState().platform?.music?.library.pathFor(file);
  if (!path) return;
  // Keeps the browser from opening the file itself. The dragover handler of the dialog cancels its
  // default as well, without which the drop would never arrive.
  event.preventDefault();
  useAudioTools.setState({ sepInput: { kind: 'file', path }, sepEstimate: null });
}

/**
 * The steps are kept in array order, and the number shown is the index plus one. They have no id
 * of their own, so the index is the key; this works because each field takes its value from the
 * form.
 */
function Chain({ form, models }: { form: SeparationForm; models: readonly SeparationModel[] }) {
  const { chain } = form;
  return (
    <div className="mu-dl-group">
      {chain.map(({ model, keep }, index) => {
        // Copies the step and overrides only the given fields: changing keep in the second of two
        // steps leaves its model and the whole first step as they were.
        const change = (fields: object) => setSeparation({ chain: chain.with(index, { model, keep, ...fields }) });
        return (
          <div key={index} className="mu-sep-step">
            <DialogSelectField
              label={`${index + 1}`}
              value={model}
              options={modelOptions(models)}
              onChange={(next) => change({ model: next })}
            />
            <input
              className="mu-mx-text"
              aria-label={tx('留下的茎')}
              placeholder={tx('留下的茎')}
              value={keep}
              onChange={(event) => change({ keep: event.target.value })}
            />
            <IconButton label={tx('删掉这一级')} onClick={() => setSeparation({ chain: chain.toSpliced(index, 1) })}>
              <X size={13} aria-hidden />
            </IconButton>
          </div>
        );
      })}
      <button
        type="button"
        className="btn s"
        onClick={() => setSeparation({ chain: [...chain, { model: '', keep: '' }] })}
      >
        <Plus size={13} aria-hidden /> {tx('加一级')}
      </button>
    </div>
  );
}

/**
 * Hands on the new state of the box rather than the event, so callers can store it directly.
 */
const Check = ({ label, checked, onChange }: { label: string; checked: boolean; onChange: (on: boolean) => void }) => (
  <label className="mu-dl-check">
    <input type="checkbox" checked={checked} onChange={(event) => onChange(event.target.checked)} />
    {label}
  </label>
);

/**
 * Switching the range or the placing off only hides the fields that belong to it; the values stay
 * in the form and come back when it is switched on again. The same goes for the list of stems to
 * place, which shows up only in the stems and chain modes.
 */
function Options({ form }: { form: SeparationForm }) {
  const { range, place, mode } = form;
  // One field for each plain text of the form; the name is both the key that is written and the
  // data-f attribute.
  const text = (field: 'outDir' | 'prefix' | 'placeStems', label: string) => (
    <label className="mu-dl-field" data-f={field}>
      <span>{label}</span>
      <input
        className="mu-mx-text"
        value={form[field]}
        onChange={(event) => setSeparation({ [field]: event.target.value })}
      />
    </label>
  );
  // An emptied number field reports null, which is ignored, so the range keeps its last number.
  // The other end and the switch are copied along, because setSeparation is given the range as a
  // whole.
  const second = (field: 'start' | 'end', label: string) => (
    <DialogNumberField
      label={label}
      unit={tx('秒')}
      value={range[field]}
      min={0}
      onChange={(value) => value !== null && setSeparation({ range: { ...range, [field]: value } })}
    />
  );
  return (
    <>
      <Check
        label={tx('只处理一段')}
        checked={range.on}
        onChange={(on) => setSeparation({ range: { ...range, on } })}
      />
      {range.on && second('start', tx('起'))}
      {range.on && second('end', tx('止'))}
      <Check label={tx('茎作为新轨放进工程')} checked={place} onChange={(on) => setSeparation({ place: on })} />
      {place && text('prefix', tx('轨名前缀'))}
      {place && (mode === 'stems' || mode === 'chain') && text('placeStems', tx('只放这几个茎'))}
      <DialogSelectField
        label={tx('来源⟨素材⟩')}
        value={form.source}
        options={[
          ['own', tx('自己的音频')],
          ['licensed', tx('有授权的素材')],
          ['unknown', tx('来源不明')],
        ]}
        onChange={(source) => setSeparation({ source })}
      />
      <details className="mu-dl-more">
        <summary>{tx('选项')}</summary>
        <DialogSelectField
          label={tx('格式')}
          value={form.outputFormat}
          options={[
            ['wav', 'WAV'],
            ['flac', 'FLAC'],
          ]}
          onChange={(outputFormat) => setSeparation({ outputFormat })}
        />
        <DialogSelectField
          label={tx('加速后端')}
          value={form.backend}
          options={[
            ['auto', tx('自动')],
            ['gpu', tx('显卡')],
            ['cpu', tx('处理器')],
          ]}
          onChange={(backend) => setSeparation({ backend })}
        />
        {text('outDir', tx('写到哪个目录'))}
        <Check
          label={tx('直接写进此目录')}
          checked={form.outExact}
          onChange={(outExact) => setSeparation({ outExact })}
        />
      </details>
    </>
  );
}

/** Takes a recording apart into its voices, with models that the user has. */
export function SeparationDialog({ onClose }: { onClose: () => void }) {
  const {
    sepForm: form,
    sepInput: target,
    sepJob: job,
    sepResult,
    sepEstimate,
    registry,
    regBusy,
    regError,
  } = useAudioTools();
  // Runs once for each opening. While a job runs the input stays, so the dialog keeps showing what
  // is being worked on; otherwise it starts from the current target without an estimate. The picks
  // are refilled after the scan, since they depend on the models it lists.
  useEffect(() => {
    if (!useAudioTools.getState().sepJob) useAudioTools.setState({ sepInput: separationTarget(), sepEstimate: null });
    loadSepDirs();
    void listSepModels({ remembered: true }).then(refillSepPicks);
  }, []);
  const models = registry?.models ?? [];
  const ready = models.filter(({ converted }) => converted).length;
  // Problems between the form and the registered models; a single one is enough to block both
  // buttons, and each is listed as a warning in the dialog.
  const issues = stemIssues(form, models);
  // Falsy while there is no target, or while separationRequest can't build anything from the form.
  const request = target && separationRequest(form, target);
  // The estimate and the start share one condition, so whatever can be started can also be
  // estimated first. A running job blocks both, which keeps it to one at a time from here.
  const off = !request || job !== null || issues.length > 0 || !canRunMusicTools();
  // With three of five models converted it reads 3 usable out of 5. With none usable, the note
  // says so instead of showing this count.
  const count = registry && tx('{n} 个可用，共 {m} 个', { n: ready, m: models.length });
  const foot = (
    <>
      {job && (
        <button type="button" className="btn s" onClick={cancelSeparation}>
          {tx('取消')}
        </button>
      )}
      <button type="button" className="btn s" disabled={off} onClick={() => void estimateSeparation()}>
        {tx('试算')}
      </button>
      <button type="button" className="btn p" disabled={off} onClick={() => void startSeparation()}>
        {tx('分离')}
      </button>
    </>
  );
  // Of the registry's issues, only those without a fix of their own are listed here; the others
  // have buttons in the settings, where the note below the fields sends the user.
  return (
    <MusicDialog title={tx('源分离')} name="separate" onClose={onClose} foot={foot}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: a place to drop files; the button above does the same */}
      <div className="mu-sep" onDragOver={(event) => event.preventDefault()} onDrop={takeDrop}>
        <Target target={target} />
        {!target && <p className="mu-dl-note">{tx('拖音频文件到这里')}</p>}
        <Segments
          label={tx('分离方式')}
          value={form.mode}
          options={MODES()}
          onChange={(mode) => setSeparation({ mode })}
        />
        {form.mode === 'chain' ? (
          <Chain form={form} models={models} />
        ) : (
          ROLES[form.mode].map((role) => (
            <DialogSelectField
              key={role}
              f={role}
              label={ROLE_LABELS[role]()}
              value={form.pick[role]}
              options={modelOptions(models)}
              onChange={(model) => setSeparation({ pick: { ...form.pick, [role]: model } })}
            />
          ))
        )}
        <p className="mu-dl-note">
          {regBusy ? tx('正在扫描模型…') : ready > 0 ? count : tx('还没有可用的分离模型')}
          {' · '}
          {tx('模型在设置的「音乐」页登记')}
        </p>
        {registry?.issues
          .filter(({ code }) => fixOf(code) === null)
          .map(({ code, message }) => (
            <p key={code} className="mu-dl-note">
              {message}
            </p>
          ))}
        {regError && <p className="mu-dl-warn">{tx('登记失败：{e}', { e: regError })}</p>}
        {issues.map(({ where, message }) => (
          <p key={where + message} className="mu-dl-warn" data-where={where}>
            {message}
          </p>
        ))}
        <Options form={form} />
        <SeparationProgress job={job} />
        <SeparationOutcome result={sepResult} estimate={sepEstimate} />
      </div>
    </MusicDialog>
  );
}
