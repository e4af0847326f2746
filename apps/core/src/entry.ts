console.log('core/src/entry.ts');
