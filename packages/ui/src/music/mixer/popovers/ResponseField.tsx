/*
 * Shows the impulse response file of an effect, warns when the project lists it as missing, and
 * stores a newly picked one. The path comes from the node in the props, so a committed change
 * shows once the parent passes the new node.
 */
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useEffect, useState } from 'react';
import { commitEdit } from '../../edits/index.ts';
import { canPickResponse, type ResponseNode, withPickedResponse } from '../slots/index.ts';

interface ResponseFieldProps {
  project: ProjectClient;
  strip: string;
  insert: string;
  node: ResponseNode;
  disabled: boolean;
}

/** The recorded impulse response of a convolution or cabinet. */
export function ResponseField({ project, strip, insert, node, disabled }: ResponseFieldProps) {
  const { irPath } = node;
  const [missing, setMissing] = useState(false);
  useEffect(() => {
    // Cleared on cleanup, so that a late answer about the previous path cannot mark the new one as
    // missing.
    let shown = true;
    setMissing(false);
    // An unsupported or failed call leaves the warning off.
    if (project.supports('project.missing'))
      project.call('project.missing', {}).then(
        ({ instruments }) => shown && setMissing(instruments.some(({ files }) => files.includes(irPath))),
        () => {},
      );
    return () => {
      shown = false;
    };
  }, [project, irPath]);
  const change = async () => {
    const next = await withPickedResponse(node);
    // Picking may give no node, and then the insert stays as it is; otherwise its whole node is
    // replaced.
    if (next) await commitEdit([{ cmd: 'updateInsert', stripId: strip, insertId: insert, node: next }], tx('脉冲响应'));
  };
  return (
    <>
      <div className="mu-mx-file" data-f="irPath">
        <span>{tx('脉冲响应')}</span>
        <span title={irPath}>{irPath.split(/[\\/]/).at(-1)}</span>
        <button
          type="button"
          className="btn s sm"
          disabled={disabled || !canPickResponse()}
          onClick={() => void change()}
        >
          {tx('换一个…')}
        </button>
      </div>
      {missing && (
        <p className="mu-mx-note warn">{tx('这个文件不见了，效果现在不起作用。换一个文件，或者把它放回原处。')}</p>
      )}
    </>
  );
}
