// The script class "Image": a picture for a background, a texture or a billboard.
#pragma once

#include "Graph/E3GCPointer.h"
#include "Scripting/Modules/V4CWqObject.h"

class e3_PICTURE;
class V4CWqResource;

class V4CWqImage final : public V4CWqObject
{
public:
    static constexpr char mClassName[] = "Image";
    static V4CWqClass& Class();

    explicit V4CWqImage(V4CTeruInstance* instance = nullptr, e3_PICTURE* picture = nullptr);
    ~V4CWqImage() override;

    e3_PICTURE* GetPicture() const { return picture; } // or null
    void SetPicture(e3_PICTURE* newPicture);           // and forgets the name

protected:
    int Construct(const QxCore::Array& args) override;
    int CallAsFunction(const QxCore::Array& args, QxCore::Variant& result) override;

private:
    int Load(const V4CWqResource& resource); // a code
    int Width() const;                       // -1 without a picture
    int Height() const;
    QxCore::String ToString(Rest);

    e3_PTR<e3_PICTURE> picture;
    QxCore::String name; // of the resource that it came from
};
