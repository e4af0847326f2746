import type { PickedElement } from '@varnok/desktop/shared/desktop-records';
import { cutText } from '@varnok/shell/lib/cut-text';
import { persistent } from '@varnok/shell/lib/storage';
import type { KeyboardEvent } from 'react';
import { useUnsentText } from '../drafts/unsent';

const SHOWN_TEXT = 60;

/** Whoever had begun goes on behind it. */
const caretToEnd = (field: HTMLTextAreaElement | null) =>
  field?.setSelectionRange(field.value.length, field.value.length);

interface ElementCommentProps {
  picked: PickedElement;
  submit: (comment: string) => void;
  cancel: () => void;
}

/** What should change on an element that the user has picked in a page. */
export function ElementComment({ picked, submit, cancel }: ElementCommentProps) {
  // Of the page: its words wait there for whatever element is picked next, also in another tab.
  const [text, setText] = useUnsentText(`comment ${picked.url.replace(/#.*/, '')}`, persistent);
  const { selector, width, height, image } = picked;
  const words = text.trim();
  const send = () => {
    if (!words) return;
    setText('');
    submit(words);
  };
  const drop = () => {
    setText('');
    cancel();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return;
    if (event.key === 'Escape') drop();
    else if (event.key !== 'Enter' || event.shiftKey) return;
    else send();
    event.preventDefault();
    event.stopPropagation();
  };
  return (
    <form
      className="comment-form"
      aria-label="Comment"
      onSubmit={(event) => {
        event.preventDefault();
        send();
      }}
    >
      <div className="picked">
        {image && <img src={`data:image/png;base64,${image}`} alt="" />}
        <p className="cut">
          <code>{selector.split(' > ').at(-1)}</code> · {width} × {height}
          {picked.text && ` · “${cutText(picked.text, SHOWN_TEXT)}”`}
        </p>
      </div>
      <textarea
        ref={caretToEnd}
        rows={2}
        placeholder="What should change here?"
        aria-label="Comment"
        value={text}
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- the user has just asked for it
        autoFocus
        onChange={(event) => setText(event.target.value)}
        onKeyDown={onKeyDown}
      />
      <footer>
        <small>Goes to your next message with a picture of the element</small>
        <button type="button" className="button low" onClick={drop}>
          Cancel
        </button>
        <button type="submit" className="button low primary" disabled={!words}>
          Comment
        </button>
      </footer>
    </form>
  );
}
