console.log('desktop');
