// The interface reads one before anything else, and the browser needs a while to get ready for it.
void indexedDB.databases();
// The mark pulses from the moment the window is seen, however long the interface takes to load.
void window.varnokDesktop.whenWindowShown().then(() => {
  requestAnimationFrame(() => document.getElementById('desktop-startup')?.classList.add('shown'));
});
