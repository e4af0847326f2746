console.log('code-cli/src/entry.ts');
