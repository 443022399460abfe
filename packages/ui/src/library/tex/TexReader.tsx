/*
 * Shows a TeX source either in the document reader or in its editor, with compiling offered in
 * both. The edited source is shared by the editor, the compile and the status line below, so they
 * all work on the same text. A click on an error's line comes back here, opens the editor and
 * hands it that line.
 */
import './tex.css';
import { tx } from '@lumivane/core/i18n';
import type { Vault } from '@lumivane/core/library';
import { mergeTexts } from '@lumivane/core/text';
import { FileOutput, PencilLine } from 'lucide-react';
import { useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { IconButton, lazy, PaneWaiting } from '../../kit/controls/index.ts';
import { DocReader, requireText, typography } from '../documents/index.ts';
import type { ReaderProps } from '../reading/index.ts';
import { EditedSource, EditorFrame, type SourceFormat, useEditing } from '../source-editing/index.ts';
import { CompileStatus } from './CompileStatus.tsx';
import { useCompiling } from './compile.ts';

const TexSourceEditor = lazy(() => import('./TexSourceEditor.tsx'), PaneWaiting);

/**
 * The source is edited as the plain text it is, so `String` returns it unchanged for writing and
 * for words.
 */
const plainText: SourceFormat<string> = { read: requireText, write: String, merge: mergeTexts, words: String };

/** A TeX source as an article, or in its editor. */
export default function TexReader(props: ReaderProps) {
  const vault = useAppStore((app) => app.vault);
  // `TexSource` is a component of its own because its hooks need a vault, and hooks must not come
  // after an early return.
  return vault && <TexSource {...props} vault={vault} />;
}

function TexSource({ vault, ...reader }: ReaderProps & { vault: Vault }) {
  const { set, source } = reader;
  const edited = EditedSource.of(vault, set, source.path, plainText);
  const [isEditing, setEditing] = useEditing(set, source.path);
  const [wanted, setWanted] = useState<{ line: number }>();
  const compiling = useCompiling(source, edited);
  const { size } = typography.use();
  const edit = (line?: number) => {
    setWanted(line === undefined ? undefined : { line });
    setEditing(true);
  };

  const compileLabel = compiling.isRunning ? tx('编译中…') : tx('编译 PDF');
  const compileIcon = <FileOutput size={17} aria-hidden />;
  // For the reader. A read-only vault gets no edit button, and the compile button depends on
  // `start` being there.
  const controls = (
    <>
      {!vault.fs.isReadOnly && (
        <IconButton label={tx('编辑源文件')} onClick={() => edit()}>
          <PencilLine size={17} aria-hidden />
        </IconButton>
      )}
      {compiling.start && (
        <IconButton label={compileLabel} disabled={compiling.isRunning} onClick={compiling.start}>
          {compileIcon}
        </IconButton>
      )}
    </>
  );
  // The same action for the editor's frame, with its label written out.
  const compileButton = compiling.start && (
    <button type="button" className="btn s" disabled={compiling.isRunning} onClick={compiling.start}>
      {compileIcon}
      {compileLabel}
    </button>
  );

  // The compile status stands outside the choice between reader and editor, so switching does not
  // remove it.
  return (
    <div className="tex-reader">
      {isEditing ? (
        <EditorFrame source={edited} tools={compileButton} onDone={() => setEditing(false)}>
          {(text) => (
            <TexSourceEditor
              text={text}
              name={source.name}
              place={source}
              fontSize={size}
              wanted={wanted}
              onChange={(typed) => edited.type(() => typed)}
              onLeave={() => void edited.save()}
            />
          )}
        </EditorFrame>
      ) : (
        <DocReader {...reader} controls={controls} />
      )}
      <CompileStatus compiling={compiling} edited={edited} onLine={edit} />
    </div>
  );
}
