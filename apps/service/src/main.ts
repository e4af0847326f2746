console.log('service/src/main.ts');
