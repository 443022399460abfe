/*
 * Lays out the brief as collapsible groups of fields and sends each change to the brief store. A
 * row looks at two values: the user's own from the draft, and the one in the engine's whole brief,
 * which serves as fallback while the draft has none. Edits go through editBrief, which updates the
 * draft at once and schedules validation and saving; the resulting issues come back through the
 * store and appear under the rows they belong to.
 */
import { translated, tx } from '@lumivane/core/i18n';
import type { BriefField, BriefGroup, BriefIssue, ProvenanceMark } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useMemo } from 'react';
import { useTable } from '../mirror/index.ts';
import { canEditProject, type Fields, listOf } from '../session/index.ts';
import { FieldControl } from './BriefControls.tsx';
import { editBrief, useBriefStore } from './brief.ts';
import { valueAt } from './fields.ts';
import { rememberTyping } from './unsaved.ts';

/**
 * Functions rather than texts, so that the translation is looked up at each rendering and not once
 * when the module loads.
 */
const SOURCES: Record<ProvenanceMark, () => string> = {
  user: () => tx('你写的'),
  agent: () => tx('AI 补的'),
  described: () => tx('参考曲描述'),
  measured: () => tx('参考曲测量'),
  default: () => tx('引擎默认'),
  annotated: () => tx('作者标注'),
};

interface BriefFieldRowProps {
  field: BriefField;
  draft: Fields;
  sections: readonly string[];
  issues: readonly BriefIssue[];
}

/**
 * True for the path itself and for what lies below it. For "vocal" that takes in "vocal.range" and
 * "vocal[0]", but not "vocals", which a bare prefix test would also match.
 */
const isAt = (field: string, path: string) =>
  field === path || field.startsWith(`${path}.`) || field.startsWith(`${path}[`);

/** One field of the brief, with where its value comes from and what the engine says of it. */
export function BriefFieldRow({ field, draft, sections, issues }: BriefFieldRowProps) {
  const { path, name, kind } = field;
  const read = useBriefStore((brief) => brief.read);
  const song = useBriefStore((brief) => brief.song);
  const value = valueAt(draft, path);
  const whole = valueAt(read?.brief, path);
  // Without a value in the draft, the mark is shown only if the engine's brief has one. With a
  // value, a missing mark counts as the user's, because a fresh edit is in the draft before the
  // engine has told its provenance.
  const mark = value === undefined ? whole !== undefined && read?.provenance[path] : (read?.provenance[path] ?? 'user');
  const own = issues.filter((issue) => isAt(issue.field, path));
  // Warnings are listed under the field too, but only an error marks it as bad.
  const bad = own.some(({ severity }) => severity === 'error');
  const label = translated(name);
  // A list without records keeps the layout of a plain control, as only its add button shows.
  const isList = kind === 'records' && listOf(value ?? whole).length > 0;
  return (
    <div className="mu-br-row" data-f={path} data-set={value !== undefined || undefined} data-bad={bad || undefined}>
      <span className="mu-br-label">
        {label}
        {mark && <small data-mark={mark}>{SOURCES[mark]?.() ?? mark}</small>}
      </span>
      <div className={isList ? 'mu-br-list' : 'mu-br-control'}>
        <FieldControl
          field={field}
          label={label}
          value={value}
          fallback={whole}
          sections={sections}
          disabled={!canEditProject()}
          bad={bad}
          onChange={(next) => editBrief({ [path]: next })}
          onTyping={(typed) => song && rememberTyping(song, typed === undefined ? undefined : { path, value: typed })}
        />
      </div>
      {own.map(({ severity, message }) => (
        <p key={message} className="mu-br-issue" data-severity={severity}>
          {message}
        </p>
      ))}
    </div>
  );
}

function Group({ group, open, ...row }: Omit<BriefFieldRowProps, 'field'> & { group: BriefGroup; open: boolean }) {
  const { id, name, fields } = group;
  const whole = useBriefStore((brief) => brief.read?.brief);
  // Counts the fields that have a value from either side, so a field that only the engine's brief
  // fills is counted as well.
  const set = fields.filter(({ path }) => valueAt(row.draft, path) !== undefined || valueAt(whole, path) !== undefined);
  return (
    <details className="mu-br-group" data-group={id} open={open}>
      <summary>
        {translated(name)} {set.length > 0 && <small className="mu-br-count">{set.length}</small>}
      </summary>
      {fields.map((field) => (
        <BriefFieldRow key={field.path} field={field} {...row} />
      ))}
    </details>
  );
}

const NONE: readonly BriefIssue[] = [];
const EMPTY: Fields = {};

/** The user's part of the production brief. */
export function BriefForm({ project }: { project: ProjectClient }) {
  const groups = useBriefStore((brief) => brief.groups);
  const draft = useBriefStore((brief) => brief.draft) ?? EMPTY;
  const issues = useBriefStore((brief) => brief.checked) ?? NONE;
  const rows = useTable(project.mirror, 'sections');
  // The types serve as options and as their keys, so each may occur once; the order of first
  // appearance stays. Rows of verse, chorus, verse give verse and chorus.
  const sections = useMemo(() => [...new Set(rows.map(({ type }) => type))], [rows]);
  return groups.map((group, index) => (
    <Group key={group.id} group={group} open={index === 0} draft={draft} sections={sections} issues={issues} />
  ));
}
