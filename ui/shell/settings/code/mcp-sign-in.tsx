/*
 * Shows a card while a sign-in continues in the browser, with a field for the authorization code
 * when the mode is 'code'. Enter sends the trimmed code over the bridge and the button sends the
 * name alone; both close the card at once, without waiting for the call to settle.
 */
import type { McpSignIn } from '@varnok/desktop/shared/code-records';
import { useState } from 'react';
import { code } from '../../bridge';

/** While the user signs in to a server in the browser. */
export function McpSignInPanel({ signIn, close }: { signIn: McpSignIn; close: () => void }) {
  const { name, mode, instructions } = signIn;
  const [text, setText] = useState('');
  const takesCode = mode === 'code';
  const answer = (given?: string) => {
    // How it ends shows in the list.
    code.call('mcp.signInCode', given ? { name, code: given } : { name }).catch(() => {});
    close();
  };
  return (
    <div className="card mcp-sign-in" role="dialog" aria-label={`Sign in to ${name}`}>
      <p>
        Sign in to <strong>{name}</strong> — continue in your browser.{instructions && ` ${instructions}`}
      </p>
      {takesCode && (
        <input
          className="field"
          // The code is all that is missing.
          autoFocus
          aria-label="Authorization code"
          placeholder="Authorization code"
          value={text}
          onChange={(event) => setText(event.target.value)}
          onKeyDown={(event) => {
            // Blank text is ignored, so Enter can't pass for the button's answer without a code; '
            // ab1 ' goes out as 'ab1'.
            if (event.key === 'Enter' && text.trim()) answer(text.trim());
          }}
        />
      )}
      <button type="button" className="button" onClick={() => answer()}>
        {takesCode ? 'Cancel' : 'Close'}
      </button>
    </div>
  );
}
