/*
 * Lists the attachments of a conversation's draft, each with a button that removes it, and warns
 * when the chosen model cannot see pictures. The strip reads the draft through `useDraft`, so a
 * removal made here or by a thumbnail that fails to load shows at once. Without attachments it
 * renders nothing.
 */
import { tx } from '@lumivane/core/i18n';
import { FileText, NotebookPen, X } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useAppStore, useAssetUrl } from '../../frame/app/index.ts';
import { splitKey } from '../chat/index.ts';
import { type Attachment, removeAttachment, useDraft } from './drafts.ts';
import { useChatModel } from './ModelPicker.tsx';

function Thumbnail({ sessionKey, picture }: { sessionKey: string; picture: Attachment }) {
  const stored = useAssetUrl(splitKey(sessionKey).collection, picture.path);
  const [picked, setPicked] = useState<string>();
  useEffect(() => {
    // An attachment without a `file` has only its stored copy to show.
    if (!picture.file) return;
    const url = URL.createObjectURL(picture.file);
    setPicked(url);
    // An object URL keeps its file in memory until it is revoked, so each one ends with its
    // effect: on another file or on unmount.
    return () => URL.revokeObjectURL(url);
  }, [picture.file]);
  const refuse = () => {
    removeAttachment(sessionKey, picture.id);
    useAppStore.getState().showToast(tx('{name} 打不开：它不是图片，或者已经损坏', { name: picture.name }));
  };
  // The picked file goes before the stored copy. Only its failure removes the attachment; a stored
  // URL that does not load leaves the draft as it is.
  return <img src={picked ?? stored ?? undefined} alt={picture.name} onError={picked ? refuse : undefined} />;
}

/** What goes out with the message. */
export function AttachmentStrip({ sessionKey }: { sessionKey: string }) {
  const attachments = useDraft(sessionKey, (draft) => draft.attachments);
  const model = useChatModel(sessionKey);
  if (attachments.length === 0) return null;
  // Only an explicit `false` counts: with an unknown model, or one that does not say, there is no
  // warning.
  const unseen = model?.vision === false && attachments.some(({ kind }) => kind === 'image');
  return (
    <ul className="attachments">
      {attachments.map((attachment) => (
        <li
          key={attachment.id}
          className={attachment.kind === 'image' ? 'attachment image' : 'attachment file'}
          title={attachment.name}
        >
          {attachment.kind === 'image' ? (
            <Thumbnail sessionKey={sessionKey} picture={attachment} />
          ) : (
            <>
              {attachment.kind === 'note' ? <NotebookPen size={16} aria-hidden /> : <FileText size={16} aria-hidden />}
              <span>{attachment.name}</span>
            </>
          )}
          <button
            type="button"
            aria-label={tx('去掉 {name}', { name: attachment.name })}
            onClick={() => removeAttachment(sessionKey, attachment.id)}
          >
            <X size={11} strokeWidth={2.5} aria-hidden />
          </button>
        </li>
      ))}
      {unseen && <li className="attachments-note">{tx('{name} 看不了图片，换一个模型吧', { name: model.name })}</li>}
    </ul>
  );
}
