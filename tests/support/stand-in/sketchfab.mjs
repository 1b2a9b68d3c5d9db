// Publishes models: a login with a token in the address, and the upload of an archive.
export const settings = address => ({
  sketchfabAddress: address + '/sketchfab', sketchfabApiAddress: address + '/sketchfab-api',
  sketchfabClientId: 'a'.repeat(40), sketchfabSource: 'orvalis', programAddress: address + '/program',
});

export const authorizationPage = link => `<!doctype html><meta charset="utf-8"><title>Stand-in</title>
<body style="font: 18px sans-serif; text-align: center; padding-top: 20vh"><p>Let Orvalis upload for you?</p>
<p><a href="${link.replaceAll('&', '&amp;')}">Allow</a></p></body>`;

const valid = request => /^Bearer token-/.test(request.headers.authorization ?? '');
export const routes = {
  'GET /sketchfab/oauth2/authorize/': ({ query }) => ({ body: authorizationPage(`orvalisapp://sketchfab?token=token-sf&state=${encodeURIComponent(query.state)}`) }),
  'POST /sketchfab-api/v3/models': request => valid(request)
    ? { status: 201, body: { uid: 'model 1', uri: request.address + '/sketchfab-api/v3/models/1' } }
    : { status: 401, body: { detail: 'Invalid token' } },
  'GET /sketchfab/3d-models/:page': ({ names }) => ({ body: `<p>${decodeURIComponent(names.page)}</p>` }),
};
