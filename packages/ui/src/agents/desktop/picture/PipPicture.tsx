/*
 * Turns the state of the picture stream into one element: the image, a request for permission, an
 * error text or an empty box.
 */
import { tx } from '@lumivane/core/i18n';
import type { StreamPicture } from './stream.ts';

interface PipPictureProps {
  picture: StreamPicture;
  onGrant(): void;
}

/** What the work screen shows, or why there is nothing to see. */
export function PipPicture({ picture, onGrant }: PipPictureProps) {
  switch (picture.state) {
    // Only in this case is `url` read, after the switch has narrowed the type.
    case 'live':
      return <img src={picture.url} alt="" decoding="sync" draggable={false} />;
    case 'need-permission':
      return (
        <div className="pip-empty">
          {tx('需要录屏权限')}
          <button type="button" className="btn s" onClick={onGrant}>
            {tx('去授权')}
          </button>
        </div>
      );
    case 'error':
      return <div className="pip-empty">{tx('取不到画面')}</div>;
    // Any state without a case of its own gets the box without text.
    default:
      return <div className="pip-empty pip-coming" />;
  }
}
