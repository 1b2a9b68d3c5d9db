// Answers with what it was asked, for tests of the network layer alone.
export const settings = () => ({});
export const routes = {
  'GET /echo': request => ({ body: request.query }),
  'POST /echo': request => ({ body: request.parts ?? request.body() }),
  'PUT /echo': request => ({ body: String(request.size) }),
  'GET /elsewhere': request => ({ status: 302, headers: { Location: request.address + '/echo' }, body: '' }),
};
