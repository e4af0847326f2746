/** What went wrong, in plain words; empty where only an expert would understand it. */
export function failureText(url: string, reason: string): string {
  const site = URL.canParse(url) ? new URL(url).host : url;
  switch (reason.replace(/^net::ERR_/, '')) {
    case 'CONNECTION_REFUSED':
      return `${site} refused the connection`;
    case 'NAME_NOT_RESOLVED':
      return `There is no site called ${site}`;
    case 'INTERNET_DISCONNECTED':
    case 'NETWORK_CHANGED':
      return 'There is no internet connection';
    case 'CONNECTION_TIMED_OUT':
    case 'TIMED_OUT':
      return `${site} took too long to answer`;
    case 'CONNECTION_RESET':
    case 'CONNECTION_CLOSED':
    case 'EMPTY_RESPONSE':
      return `${site} broke off without an answer`;
    case 'TOO_MANY_REDIRECTS':
      return `${site} redirected too many times`;
    case 'CACHE_MISS':
      return 'To show this page again, its form has to be sent again';
    case 'FILE_NOT_FOUND':
      return 'There is no such file';
    case 'SSL_PROTOCOL_ERROR':
      return `${site} has no secure connection`;
    default:
      return reason.includes('ERR_CERT_') ? `${site} could not prove that it is who it says it is` : '';
  }
}
