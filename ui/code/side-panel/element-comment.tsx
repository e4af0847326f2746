import type { PickedElement } from '@varnok/desktop/shared/desktop-records';
import { cutText } from '@varnok/shell/lib/cut-text';
import { type KeyboardEvent, useState } from 'react';

const SHOWN_TEXT = 60;

interface ElementCommentProps {
  picked: PickedElement;
  /** What was written before. */
  first?: string;
  changed: (comment: string) => void;
  submit: (comment: string) => void;
  cancel: () => void;
}

/** What should change on an element that the user has picked in a page. */
export function ElementComment({ picked, first = '', changed, submit, cancel }: ElementCommentProps) {
  const [text, setText] = useState(first);
  const { selector, width, height, image } = picked;
  const words = text.trim();
  const send = () => {
    if (words) submit(words);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return;
    if (event.key === 'Escape') cancel();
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
        rows={2}
        placeholder="What should change here?"
        aria-label="Comment"
        value={text}
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- the user has just asked for it
        autoFocus
        onChange={(event) => {
          setText(event.target.value);
          changed(event.target.value);
        }}
        onKeyDown={onKeyDown}
      />
      <footer>
        <small>Goes to your next message with a picture of the element</small>
        <button type="button" className="button low" onClick={cancel}>
          Cancel
        </button>
        <button type="submit" className="button low primary" disabled={!words}>
          Comment
        </button>
      </footer>
    </form>
  );
}
