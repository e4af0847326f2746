import type { FileReference } from '@varnok/desktop/shared/service-records';
import { Icon } from '@varnok/shell/kit/icon';
import { chatFileUrl } from '@varnok/shell/viewers/file-urls';
import './file-reference-chip.css';

interface FileReferenceChipProps {
  conversation: string;
  reference: FileReference;
  name: string;
  /** Shown as a small picture in place of its name. */
  image: boolean;
  /** Above a message that is about the file, not above the composer. */
  sent?: boolean;
  open: (control: HTMLElement) => void;
}

/** The file that a message is about. */
export function FileReferenceChip({ conversation, reference, name, image, sent, open }: FileReferenceChipProps) {
  return (
    <div className={sent ? 'chat-file-reference chat-file-reference-sent' : 'chat-file-reference'}>
      {sent && <Icon name="corner-down-right" size={14} />}
      <button
        type="button"
        className={image ? 'picture' : undefined}
        aria-label={name}
        data-tooltip={image ? undefined : name}
        data-tooltip-overflow=""
        onClick={({ currentTarget }) => open(currentTarget)}
      >
        {image ? (
          <img src={`${chatFileUrl(conversation, reference, 'content')}&small=1`} alt="" />
        ) : (
          <>
            <Icon name="file" size={14} />
            <span className="cut" data-tooltip-label="">
              {name}
            </span>
          </>
        )}
      </button>
      {!sent && <Icon name="corner-right-down" size={14} />}
    </div>
  );
}
