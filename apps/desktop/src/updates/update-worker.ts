console.log('desktop/src/updates/update-worker.ts');
