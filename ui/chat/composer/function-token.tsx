import { Icon } from '@varnok/shell/kit/icon';
import './function-token.css';

/** The style draws the words, so that they are no text that could be selected. */
export function FunctionTokenLabel({ label }: { label: string }) {
  return (
    <>
      <Icon name={label === 'Create video' ? 'video' : 'image'} />
      <span className="chat-function-label" data-label={label} aria-hidden="true" />
    </>
  );
}

/** A picture or video that a message asks for, in the middle of its text. */
export function FunctionToken({ label }: { label: string }) {
  return (
    <span className="chat-inline-token chat-function-token" role="img" aria-label={label}>
      <FunctionTokenLabel label={label} />
    </span>
  );
}
