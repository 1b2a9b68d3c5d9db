// Shows models: a login with a code that is exchanged for tokens, one of which renews the other.
import { authorizationPage } from './sketchfab.mjs';

export const settings = address => ({
  p3dinAddress: address + '/p3din', p3dinUploadAddress: address + '/p3din-upload', p3dinClientId: 'b'.repeat(40),
  p3dinRedirectAddress: address + '/p3din/back',
});

let count = 0;
const field = (request, name) => request.parts?.find(part => part.name === name)?.text;
export const routes = {
  'GET /p3din/o/authorize/': ({ query }) => ({ body: authorizationPage(`${query.redirect_uri}?code=code-1&state=${encodeURIComponent(query.state)}`) }),
  'GET /p3din/back': ({ query }) => ({ status: 302, headers: { Location: 'orvalisapp://p3din?' + new URLSearchParams(query) }, body: '' }),
  'POST /p3din/o/token/': request => field(request, 'code') === 'code-1' || /^refresh-/.test(field(request, 'refresh_token') ?? '')
    ? { body: { access_token: 'token-' + ++count, refresh_token: 'refresh-' + count, expires_in: 36000, token_type: 'Bearer', scope: 'write' } }
    : { status: 400, body: { error: 'invalid_grant' } },
  'POST /p3din-upload': request => /^Bearer token-/.test(request.headers.authorization ?? '')
    ? { body: { requestID: '1', result: { viewer_model: { shortid: 'm1' } } } }
    : { status: 401, body: { error: 'unauthorized' } },
  'GET /p3din/:page': ({ names }) => ({ body: `<p>${names.page}</p>` }),
};
