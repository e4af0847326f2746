/** For agents, who would take a saved picture for one that is shown. */
export const PICTURE_WARNING =
  'The picture is not shown: <img> and image layers stay dark placeholders. Draw it as SVG, or show a small one as the CSS background of a box, url(data:image/jpeg;base64,…). Else tell the user.';
