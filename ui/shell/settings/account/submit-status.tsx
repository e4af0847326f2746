import type { Outcome } from './use-submit';

/** Says how a form's last request ended. */
export const SubmitStatus = ({ text, failed }: Outcome) => (
  <p role="status" data-failed={failed}>
    {text}
  </p>
);
