/*
 * Edits one snippet as a controlled form. It keeps no state: what it shows is the `snippet` prop,
 * and each edit goes up as a whole new object. The parent has to store that object and pass it
 * back, or the fields stay as they were.
 */
import { tx } from '@lumivane/core/i18n';
import { type StoredSnippet, snippetFromStored } from '@lumivane/core/math';
import { Picker } from '../../kit/controls/index.ts';

interface SnippetFormProps {
  snippet: StoredSnippet;
  onChange: (snippet: StoredSnippet) => void;
  onRemove: () => void;
}

/**
 * A function, so that `tx` runs at each render and not once when the module loads.
 */
const places = () => [
  { value: 'math' as const, label: tx('所有公式里') },
  { value: 'block' as const, label: tx('块级公式里') },
  { value: 'inline' as const, label: tx('行内公式里') },
  { value: 'text' as const, label: tx('公式外面') },
];

const moments = () => [
  { value: 'auto' as const, label: tx('打完就展开') },
  { value: 'tab' as const, label: tx('按 Tab 展开') },
  { value: 'visual' as const, label: tx('包住选中的内容') },
];

/** The fields of one snippet; every change counts at once. */
export function SnippetForm({ snippet, onChange, onRemove }: SnippetFormProps) {
  // Fields that aren't named keep their values, such as `builtin` and `description`. A key given
  // as undefined is still copied, which is how ticking the last box clears `off`.
  const set = (fields: Partial<StoredSnippet>) => onChange({ ...snippet, ...fields });
  // An empty trigger is no fault, since a new snippet starts with one. `off` is overridden so that
  // the trigger is judged the same way while the snippet is switched off.
  const broken = snippet.trigger !== '' && snippetFromStored({ ...snippet, off: false }) === null;
  return (
    <div className="snippet-form">
      <label>
        {tx('缩写')}
        <input
          className="text-input"
          value={snippet.trigger}
          spellCheck={false}
          aria-invalid={broken}
          onChange={(event) => set({ trigger: event.currentTarget.value })}
        />
      </label>
      {broken && <p className="snippet-fault">{tx('这个正则表达式写得不对')}</p>}
      {!snippet.builtin && (
        <label>
          {tx('展开成')}
          <textarea
            className="text-input"
            rows={2}
            value={snippet.replacement}
            spellCheck={false}
            onChange={(event) => set({ replacement: event.currentTarget.value })}
          />
        </label>
      )}
      <div className="snippet-choices">
        <Picker value={snippet.where} options={places()} title={tx('在哪里')} onChange={(where) => set({ where })} />
        <Picker
          value={snippet.expand}
          options={moments()}
          title={tx('什么时候')}
          onChange={(expand) => set({ expand })}
        />
        <label>
          <input
            type="checkbox"
            checked={snippet.regex}
            onChange={(event) => set({ regex: event.currentTarget.checked })}
          />
          {tx('正则表达式')}
        </label>
        <label>
          <input
            type="checkbox"
            checked={!snippet.off}
            onChange={(event) => set({ off: event.currentTarget.checked ? undefined : true })}
          />
          {tx('这条生效')}
        </label>
        <button type="button" className="btn s red" onClick={onRemove}>
          {tx('删掉这条')}
        </button>
      </div>
    </div>
  );
}
